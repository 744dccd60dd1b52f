import { type AddressInfo, connect, type Socket } from 'node:net'
import { createServer } from 'node:tls'
import { generate } from 'selfsigned'

/** Opens a server over https too, for apps that take no other address. Its certificate is new, and nobody trusts it. */
export async function openHttpsDoor(serverUrl: string) {
  const { port, pathname } = new URL(serverUrl)
  const { private: key, cert } = await generate(undefined, { keyType: 'ec', algorithm: 'sha256' })
  const open = new Set<Socket>()
  const door = createServer({ key, cert }, (outer) => {
    const inner = connect(Number(port), '127.0.0.1')
    open.add(outer)
    outer.on('error', () => inner.destroy()).on('close', () => open.delete(outer) && inner.destroy())
    inner.on('error', () => outer.destroy())
    outer.pipe(inner).pipe(outer)
  })
  await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve))

  return {
    /** Without a trailing slash. */
    root: `https://localhost:${(door.address() as AddressInfo).port}${pathname.slice(0, -1)}`,
    close() {
      door.close()
      for (const socket of open) socket.destroy()
    },
  }
}
