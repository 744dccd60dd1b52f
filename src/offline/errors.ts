/** An export names its server, so it has to wait until that was reached once. */
export class ServerUnknownError extends Error {
  override name = 'ServerUnknownError'
  constructor() {
    super("the server's id is not known yet")
  }
}
