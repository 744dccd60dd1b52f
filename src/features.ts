import { provideFeatures, type ScreenLoader } from './core/shell/features.ts'
import { plain } from './core/shell/screens.ts'

const auth = plain(() => import('./accounts/signin/Auth.svelte'))
const recovery: ScreenLoader = () => import('./accounts/signin/Recovery.svelte')
const account: ScreenLoader = () => import('./accounts/account/AccountEntry.svelte')
const settings: ScreenLoader = () => import('./accounts/settings/SettingsEntry.svelte')

provideFeatures({
  screens: {
    signin: auth,
    invite: auth,
    link: auth,
    'email-link': auth,
    unsubscribe: auth,
    forgot: recovery,
    reset: recovery,
    verify: recovery,
    account,
    sessions: account,
    settings,
    apps: settings,
    who: plain(() => import('./accounts/profiles/Who.svelte')),
    home: () => import('./library/home/Home.svelte'),
  },
  deviceCode: () => import('./accounts/signin/DeviceCode.svelte'),
  stepUp: () => import('./accounts/step-up.ts'),
  devices: () => import('./playback/devices/start-devices.ts'),
  profileMenu: () => import('./accounts/profiles/menu.ts'),
  homeRows: async () => {
    const { homeApi } = await import('./library/api/home.ts')
    return (await homeApi().rows()).rows
  },
})
