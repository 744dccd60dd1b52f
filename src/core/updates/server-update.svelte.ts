/** Whether the server says that it is updating itself. */
class ServerUpdate {
  updating = $state(false)
  /** The screen tells more about it than the notice, which then makes room. */
  onScreen = $state(false)
}

export const serverUpdate = new ServerUpdate()
