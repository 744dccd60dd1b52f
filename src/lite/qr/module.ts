/*
 * Sets a global function that draws an address as a labelled QR code into an element handed to it.
 */
import { qrPath } from '#core/ui/qr-path.ts'
import { lookUp } from '../dictionary.ts'
import { drawing, fill, h } from '../dom.ts'

const QUIET_ZONE = 4

const texts = {
  en: { label: 'QR code that opens the approval page' },
  ru: { label: 'QR-код, который открывает страницу подтверждения' },
}

window.OrvanQr = (into, address, locale) => {
  const { size, d } = qrPath(address)
  // A size of 25 gives a side of 33, four units being left free at both ends.
  const side = size + 2 * QUIET_ZONE
  const code = drawing(`${-QUIET_ZONE} ${-QUIET_ZONE} ${side} ${side}`, d)
  fill(into, h('div', { role: 'img', 'aria-label': lookUp(texts, locale, 'label') }, code))
}
