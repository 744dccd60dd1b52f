/** Starts the page afresh, where the layout is decided; an address that asks for a layout would have the last word. */
export function reloadWithoutDeviceParam(): void {
  const address = new URL(location.href)
  if (address.searchParams.has('device')) {
    address.searchParams.delete('device')
    history.replaceState(history.state, '', address)
  }
  location.reload()
}
