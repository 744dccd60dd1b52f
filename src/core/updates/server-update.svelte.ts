/** Whether the server says that it is updating itself. */
class ServerUpdate {
  updating = $state(false)
}

export const serverUpdate = new ServerUpdate()
