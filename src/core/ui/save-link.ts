/** Has the browser itself save what lies at an address. */
export function saveLink(address: string, name: string): void {
  const link = Object.assign(document.createElement('a'), { href: address, download: name })
  document.body.append(link)
  link.click()
  link.remove()
}
