import type { OrvanBoot } from '#core/app/boot-info.ts'
import type { FocusManager } from '#core/tv/manager.ts'
import type { ScreenHost } from '../host.ts'
import type { LiteI18n } from '../i18n.ts'
import type { LiteRouter } from '../router.ts'

/** What lives as long as the page. */
export interface LiteContext {
  i18n: LiteI18n
  router: LiteRouter
  focus: FocusManager
  boot: OrvanBoot | undefined
}

export type ShellContext = LiteContext & Pick<ScreenHost, 'root' | 'play' | 'onStopped'>

/** Lets the remote reach an element for as long as its screen is shown. */
export type Reach = <E extends HTMLElement>(element: E, id: string) => E
