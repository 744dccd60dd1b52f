const ADDRESS_LIFE_MS = 60_000

/** Has the browser itself save what lies at an address. */
export function saveLink(address: string, name: string): void {
  const link = Object.assign(document.createElement('a'), { href: address, download: name })
  document.body.append(link)
  link.click()
  link.remove()
}

/** Like `saveLink`, for what the page already holds. */
export function saveBlob(content: Blob, name: string): void {
  const address = URL.createObjectURL(content)
  saveLink(address, name)
  setTimeout(() => URL.revokeObjectURL(address), ADDRESS_LIFE_MS)
}
