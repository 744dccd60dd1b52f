import { mdiAccount, mdiCast, mdiClose, mdiDownload, mdiMagnify, mdiMonitor } from '@mdi/js'

/** The frame's own drawings; everything here is part of the first load. */
export const iconPaths = { search: mdiMagnify, cast: mdiCast, person: mdiAccount }

/** Not drawn here; names that other code may expect. */
export const screenIconPath = mdiMonitor
export const closeIconPath = mdiClose
export const downloadIconPath = mdiDownload
