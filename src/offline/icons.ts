/*
 * Maps short names to Material Design icon paths, so that another picture needs a change only
 * here.
 */
import {
  mdiCheck,
  mdiContentSaveOutline,
  mdiDownload,
  mdiFolderOpenOutline,
  mdiPause,
  mdiPlay,
  mdiTrashCanOutline,
} from '@mdi/js'

export const offlineIcons = {
  download: mdiDownload,
  check: mdiCheck,
  play: mdiPlay,
  pause: mdiPause,
  save: mdiContentSaveOutline,
  open: mdiFolderOpenOutline,
  remove: mdiTrashCanOutline,
}
