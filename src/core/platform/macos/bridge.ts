import { SHELL_GLOBALS } from '../native-shell.ts'

/** What the shell puts into the page as `OrvanMac`. It refuses with a text: "code: message". */
export interface MacosGlobal {
  invoke(command: string, args: object): Promise<unknown>
  invokeRaw(command: string, bytes: Uint8Array, headers: Record<string, string>): Promise<unknown>
  /** Answers the end of the calls. */
  listen<Payload>(event: string, callback: (payload: Payload) => void): Promise<() => void>
}

export class ShellError extends Error {
  override name = 'ShellError'
  readonly code: string

  constructor(refusal: unknown) {
    const text = refusal instanceof Error ? refusal.message : String(refusal)
    const [, code = 'io', message = text] = /^([a-z_]+): ?(.*)$/s.exec(text) ?? []
    super(message)
    // As the offline store knows a full volume.
    this.code = code === 'no_space' ? 'ENOSPC' : code
  }
}

/** For `catch`: what is not there is no failure. */
export function unlessNotFound(error: unknown): undefined {
  if (!(error instanceof ShellError) || error.code !== 'not_found') throw error
}

const inPage = (): Partial<MacosGlobal> | undefined => Reflect.get(globalThis, SHELL_GLOBALS.macos)

const isWhole = (shell?: Partial<MacosGlobal>): shell is MacosGlobal =>
  typeof shell?.invoke === 'function' && typeof shell.listen === 'function'

export const isMacosShell = (): boolean => isWhole(inPage())

async function refusing<Answer>(ask: () => Promise<unknown>): Promise<Answer> {
  try {
    return ((await ask()) ?? undefined) as Answer
  } catch (refusal) {
    throw new ShellError(refusal)
  }
}

export type MacosBridge = ReturnType<typeof macosBridge>

/** The shell's commands, with `ShellError` for its refusals and `undefined` for its `null`. */
export function macosBridge(shell = inPage()) {
  if (!isWhole(shell)) throw new Error('not inside the macOS shell')
  return {
    invoke: <Answer = void>(command: string, args: object = {}) => refusing<Answer>(() => shell.invoke(command, args)),
    invokeRaw: (command: string, bytes: Uint8Array, headers: Record<string, string>) =>
      refusing<void>(() => shell.invokeRaw(command, bytes, headers)),
    async listen<Payload>(event: string, callback: (payload: Payload) => void): Promise<() => void> {
      const remove = await refusing<() => unknown>(() => shell.listen(event, callback))
      return () => void refusing(async () => remove()).catch(() => {})
    },
  }
}
