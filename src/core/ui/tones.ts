/*
 * Gives the tones good, warning and danger an icon each.
 */
import { mdiAlert, mdiAlertCircle, mdiCheckCircle } from '@mdi/js'

export const toneIcons = { good: mdiCheckCircle, warning: mdiAlert, danger: mdiAlertCircle }
