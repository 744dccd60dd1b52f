import { isRefusal } from '#core/platform/android/bridge.ts'
import type { AndroidPlatform } from '#core/platform/android/platform.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import type { UpdateCandidate } from '#core/platform/updater.ts'
import { append, dim, fill, h } from '../dom.ts'
import { inTurns } from '../scope.ts'
import { choice, type NativeContext, oneAtATime } from './context.ts'

let leaving = false

export const isLeaving = (): boolean => leaving

function serverGroup(ctx: NativeContext, { session }: AndroidPlatform): void {
  const { main, host, text } = ctx
  const leave = (forget: boolean) => async () => {
    if (leaving) return
    leaving = true
    await host.call('POST /auth/logout').catch(ignore)
    try {
      await session.signOut(forget)
      location.reload()
    } catch {
      leaving = false
    }
  }
  const signOut = choice(ctx, 'main:signout', text('litenative.signout'), leave(false))
  const change = choice(ctx, 'main:server', text('litenative.server.change'), leave(true))
  const heading = h('h2', { class: 'group' }, text('litenative.server'))
  append(main, heading, dim(host.root), h('div', { class: 'choices' }, signOut, change))
}

async function updateGroup(ctx: NativeContext, { updater }: AndroidPlatform): Promise<void> {
  const { main, text } = ctx
  const installed = dim('')
  const buttons = h('div', { class: 'choices' })
  const status = h('p', { class: 'dim line', role: 'status' })
  append(main, h('h2', { class: 'group' }, text('litenative.update')), installed, buttons, status)

  const guarded = oneAtATime()
  const nextOffer = inTurns(ctx)

  /** Tells that it has begun, and then what it answers. */
  const step = (begun: string, run: () => Promise<string>) =>
    guarded(async () => {
      fill(status, begun)
      const outcome = await run().catch((error) => {
        const isUnsafe = isRefusal(error, 'EINTEGRITY') || isRefusal(error, 'EDOWNGRADE')
        return text(isUnsafe ? 'litenative.update.refused' : 'litenative.update.failed')
      })
      fill(status, outcome)
    })

  function offer({ version, url }: UpdateCandidate): void {
    const turn = nextOffer()
    const install = step(text('litenative.update.installing'), async () => {
      await updater.apply(url)
      return text('litenative.update.confirm')
    })
    const button = choice(turn, 'main:install', text('litenative.update.install', { version }), install)
    append(buttons, button)
    turn.own(() => button.remove())
  }

  const check = step(text('litenative.update.checking'), async () => {
    const found = await updater.check()
    if (!found) return text('litenative.update.none')
    if (ctx.live()) offer(found)
    return text('litenative.update.found', { version: found.version })
  })

  const info = await updater.info().catch(ignore)
  if (!info || !ctx.live()) return
  fill(installed, text('litenative.update.version', { version: info.version }))
  if (info.selfUpdate) append(buttons, choice(ctx, 'main:update', text('litenative.update.check'), check))
}

/** What the app adds below the settings that every lite page has. */
export function nativeSettings(ctx: NativeContext, platform: AndroidPlatform): void {
  serverGroup(ctx, platform)
  void updateGroup(ctx, platform)
}
