import type { NativeAppBuild } from '../app/meta.svelte.ts'
import { session } from '../app/session.svelte.ts'
import { viewer } from '../app/viewer.svelte.ts'
import { isWebAddress } from '../plain/web-address.ts'
import { KNOWN_BUILDS } from './app-builds.ts'

const isOffered = ({ platform, url }: NativeAppBuild) =>
  KNOWN_BUILDS.includes(platform) && isWebAddress(url, document.baseURI)

class NativeApps {
  #record = $state.raw<{ signIn: string; list: NativeAppBuild[] | null }>()

  /** The builds offered to this sign-in; null when they could not be read, nothing before the first answer. */
  get list(): NativeAppBuild[] | null | undefined {
    return session.status === 'signedIn' && this.#record?.signIn === viewer.signIn ? this.#record?.list : undefined
  }

  /** Notes what a read for that sign-in gave; a failed read never replaces a list. */
  record(signIn: string | undefined, list: NativeAppBuild[] | null): void {
    if (!signIn || session.status !== 'signedIn' || signIn !== viewer.signIn || (!list && this.list)) return
    this.#record = { signIn, list: list?.filter(isOffered) ?? null }
  }
}

const apps = new NativeApps()

export const recordNativeApps = (signIn: string | undefined, list: NativeAppBuild[] | null): void =>
  apps.record(signIn, list)

export const nativeApps = (): NativeAppBuild[] | null | undefined => apps.list
