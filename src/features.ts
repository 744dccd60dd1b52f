/*
 * Connects the core to the features through a single call that runs when this module loads. Apart
 * from askAhead, which is imported outright, each entry reaches its code through a dynamic import:
 * the code is fetched when the entry is first called and comes from the module cache afterwards.
 * The check in features.test.ts reads the feature folders only, so this module can name them all,
 * and an earlier feature gets at a later one through what is provided here.
 */
import { provideFeatures, type ScreenLoader } from './core/shell/features.ts'
import { withoutRoute } from './core/shell/screens.ts'
import { askAhead } from './library/home/ahead.ts'

/**
 * These constants are shared between screens: signin and invite, for example, hold the very same
 * loader. The loader itself therefore does not tell which of its screens was asked for.
 */
const auth = withoutRoute(() => import('./accounts/signin/Auth.svelte'))
const recovery: ScreenLoader = () => import('./accounts/signin/Recovery.svelte')
const account: ScreenLoader = () => import('./accounts/account/AccountEntry.svelte')
const settings: ScreenLoader = () => import('./accounts/settings/SettingsEntry.svelte')
const title: ScreenLoader = () => import('./library/title/Title.svelte')
const discover: ScreenLoader = () => import('./discover/Entry.svelte')
const social: ScreenLoader = () => import('./social/Social.svelte')
const browse: ScreenLoader = () => import('./library/browse/Browse.svelte')
const admin = withoutRoute(() => import('./admin/console/AdminEntry.svelte'))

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
    subtitles: withoutRoute(() => import('./playback/subtitles/Subtitles.svelte')),
    who: withoutRoute(() => import('./accounts/profiles/Who.svelte')),
    // The one screen here whose component lies in the core and not in a feature folder.
    trip: () => import('./core/shell/Offline.svelte'),
    home: () => import('./library/home/Home.svelte'),
    search: withoutRoute(() => import('./library/search/Search.svelte')),
    player: withoutRoute(() => import('./playback/video/screen/Player.svelte')),
    film: title,
    series: title,
    discoveryTitle: title,
    discover,
    discoverAll: discover,
    discoverBrowse: discover,
    discoverPerson: discover,
    requests: discover,
    libraryFilms: browse,
    librarySeries: browse,
    libraryMusic: browse,
    collections: browse,
    collection: browse,
    album: browse,
    artist: browse,
    friends: social,
    recommendations: social,
    lists: social,
    list: social,
    watchlist: social,
    public: social,
    sharing: () => import('./social/Sharing.svelte'),
    admin,
    adminResources: admin,
    adminSecurity: admin,
    adminUpdates: admin,
    adminCleanup: admin,
    adminIntegrations: admin,
    adminIntegration: admin,
    notifications: withoutRoute(() => import('./notifications/inbox/Notifications.svelte')),
    nowPlaying: withoutRoute(() => import('./playback/music/now-playing/NowPlaying.svelte')),
  },
  askAhead,
  guestEntry: () => import('./social/public/GuestEntry.svelte'),
  setupWizard: () => import('./admin/setup/Setup.svelte'),
  deviceCode: () => import('./accounts/signin/DeviceCode.svelte'),
  stepUp: () => import('./accounts/step-up.ts'),
  devices: () => import('./playback/devices/start-devices.ts'),
  protectionReminder: () => import('./accounts/protection/reminder-watch.svelte.ts'),
  videoHost: () => import('./playback/video/host.svelte.ts'),
  miniPlayer: () => import('./playback/video/mini/MiniPlayer.svelte'),
  restorePlayback: () => import('./playback/restore.ts'),
  musicHost: () => import('./playback/music/bar/MusicHost.svelte'),
  // Takes the named export out of the module, as offlineManager does below, so the caller gets the
  // object itself and not the module around it.
  music: async () => (await import('./playback/music.ts')).music,
  musicEngine: () => import('./playback/music/engine/page.ts'),
  downloadsScreen: () => import('./offline/downloads/Downloads.svelte'),
  offlineShelf: () => import('./library/shelf/Shelf.svelte'),
  offlineManager: async () => (await import('./offline/offline.svelte.ts')).offline,
  bell: () => import('./notifications/bell/Bell.svelte'),
  pushSync: () => import('./notifications/push-sync.ts'),
  itemMenu: () => import('./library/menu/ItemMenu.svelte'),
  menuSheets: {
    // The four keys are also item actions in library/actions/actions.ts. The library comes before
    // social and admin in the order of features and may not import from them, even on demand, so
    // these sheets have to be handed over here.
    list: () => import('./social/menu/ListsSheet.svelte'),
    recommend: () => import('./social/menu/RecommendSheet.svelte'),
    share: () => import('./social/menu/ShareSheet.svelte'),
    delete: () => import('./admin/cleanup/delete-title/DeleteSheet.svelte'),
  },
  profileMenu: () => import('./accounts/profiles/menu.ts'),
  requestsNav: () => import('./discover/counter/RequestsNav.svelte'),
  // homeApi() is called inside the function, so its client is obtained when the rows are wanted
  // and not when this module loads. If the import or the request fails, the promise rejects and
  // the caller has to deal with it.
  homeRows: async () => {
    const { homeApi } = await import('./library/api/home.ts')
    return (await homeApi().rows()).rows
  },
})
