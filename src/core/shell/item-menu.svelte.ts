class ItemMenuState {
  /** What the open menu acts on; the menu of the library knows its shape. */
  request = $state.raw<object>()
}

export const itemMenu = new ItemMenuState()

export const openItemMenu = (request: object): void => {
  itemMenu.request = request
}
