import { provideFeatures, type ScreenLoader } from './core/shell/features.ts'
import { plain } from './core/shell/screens.ts'

const auth = plain(() => import('./accounts/signin/Auth.svelte'))
const recovery: ScreenLoader = () => import('./accounts/signin/Recovery.svelte')
const account: ScreenLoader = () => import('./accounts/account/AccountEntry.svelte')
const settings: ScreenLoader = () => import('./accounts/settings/SettingsEntry.svelte')
const title: ScreenLoader = () => import('./library/title/Title.svelte')
const browse: ScreenLoader = () => import('./library/browse/Browse.svelte')

const nothingOffline = plain(() => import('./offline/Nothing.svelte'))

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
    subtitles: plain(() => import('./playback/subtitles/Subtitles.svelte')),
    who: plain(() => import('./accounts/profiles/Who.svelte')),
    trip: () => import('./core/shell/Offline.svelte'),
    home: () => import('./library/home/Home.svelte'),
    search: plain(() => import('./library/search/Search.svelte')),
    player: plain(() => import('./playback/video/screen/Player.svelte')),
    film: title,
    series: title,
    discoveryTitle: title,
    libraryFilms: browse,
    librarySeries: browse,
    libraryMusic: browse,
    collections: browse,
    collection: browse,
    album: browse,
    artist: browse,
    nowPlaying: plain(() => import('./playback/music/now-playing/NowPlaying.svelte')),
  },
  deviceCode: () => import('./accounts/signin/DeviceCode.svelte'),
  stepUp: () => import('./accounts/step-up.ts'),
  devices: () => import('./playback/devices/start-devices.ts'),
  videoHost: () => import('./playback/video/host.svelte.ts'),
  miniPlayer: () => import('./playback/video/mini/MiniPlayer.svelte'),
  restorePlayback: () => import('./playback/restore.ts'),
  musicHost: () => import('./playback/music/bar/MusicHost.svelte'),
  downloadsScreen: nothingOffline,
  offlineShelf: nothingOffline,
  offlineManager: async () => (await import('./offline/offline.svelte.ts')).offline,
  itemMenu: () => import('./library/menu/ItemMenu.svelte'),
  profileMenu: () => import('./accounts/profiles/menu.ts'),
  homeRows: async () => {
    const { homeApi } = await import('./library/api/home.ts')
    return (await homeApi().rows()).rows
  },
})
