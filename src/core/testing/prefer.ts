import { onTestFinished } from 'vitest'
import { cdp } from 'vitest/browser'

const devtools = cdp() as unknown as { send(method: string, params: object): Promise<void> }

const emulate = (features: Record<string, string>) =>
  devtools.send('Emulation.setEmulatedMedia', {
    features: Object.entries(features).map(([name, value]) => ({ name, value })),
  })

/** What the viewer has set in the system, by media feature, until the test ends. */
export function prefer(features: Record<string, string>): Promise<void> {
  onTestFinished(() => emulate({}))
  return emulate(features)
}
