/*
 * Plays the part of a passkey device: it makes one P-256 key pair for one origin and answers
 * challenges with the JSON a page would send back. Both kinds of answer go through a common step
 * that builds the client data and authenticator data and advances the shared counter. Creating
 * then wraps the public key without a signature, while getting signs with the private key.
 */
import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto'
import type { PasskeyChallenge, PasskeyCredential } from '#accounts/records.ts'

/**
 * A CBOR byte string with a one-byte length, so it can carry at most 255 bytes. The largest use
 * here is 37 + 34 + 77 = 148.
 */
const cborBytes = (bytes: Buffer) => Buffer.concat([Buffer.from([0x58, bytes.length]), bytes])
const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest()

/** A security key in software, as a browser would present it to the page of `origin`. */
export function createAuthenticator(origin: string) {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const { x = '', y = '' } = publicKey.export({ format: 'jwk' })
  const id = randomBytes(16)
  let counter = 0

  function answer(type: string, { challenge_id, options }: PasskeyChallenge, extra = Buffer.alloc(0)) {
    const client = Buffer.from(JSON.stringify({ type, challenge: options.challenge, origin }))
    // 0x05 says that the user is present (1) and verified (4); 0x45 adds 0x40, which announces
    // that credential data follows the counter.
    const flags = extra.length > 0 ? 0x45 : 0x05
    const head = Buffer.alloc(5)
    head.writeUInt8(flags)
    // Behind the 32-byte hash this puts the flags at byte 32 and the counter at byte 33, where the
    // server reads them. The first answer carries 0, the next 1.
    head.writeUInt32BE(counter++, 1)
    const data = Buffer.concat([sha256(new URL(origin).hostname), head, extra])
    const credential = (response: PasskeyCredential['response']) => ({
      challenge_id,
      credential: {
        id: id.toString('base64url'),
        rawId: id.toString('base64url'),
        type: 'public-key',
        clientExtensionResults: {},
        response,
      },
    })
    return { client, data, credential, clientDataJSON: client.toString('base64url') }
  }

  return {
    create(challenge: PasskeyChallenge) {
      const key = Buffer.concat([
        // {1: 2, 3: -7, -1: 1, -2: x, -3: y}
        Buffer.from('a5010203262001215820', 'hex'),
        Buffer.from(x, 'base64url'),
        Buffer.from('225820', 'hex'),
        Buffer.from(y, 'base64url'),
      ])
      // Model (16 zero bytes), id length (2), id, key. With 37 bytes in front, the length lands at
      // byte 53 and the id at 55, the offsets readRegistration expects.
      const made = Buffer.concat([Buffer.alloc(16), Buffer.from([0, id.length]), id, key])
      const { data, credential, clientDataJSON } = answer('webauthn.create', challenge, made)
      const attestation = Buffer.concat([
        // {"fmt": "none", "attStmt": {}, "authData": …}
        Buffer.from('a363666d74646e6f6e656761747453746d74a0686175746844617461', 'hex'),
        cborBytes(data),
      ])
      return credential({ clientDataJSON, attestationObject: attestation.toString('base64url'), transports: ['usb'] })
    },
    get(challenge: PasskeyChallenge) {
      const { client, data, credential, clientDataJSON } = answer('webauthn.get', challenge)
      // The signature covers the authenticator data followed by the hash of the client data, in
      // that order; checkAssertion rebuilds the same bytes.
      const signature = sign('sha256', Buffer.concat([data, sha256(client)]), privateKey).toString('base64url')
      const authenticatorData = data.toString('base64url')
      return credential({ clientDataJSON, authenticatorData, signature, userHandle: '' })
    },
    /** What a copy of the key would do. */
    rewind() {
      // After a sign-in that counted 1, the next answer counts 0 again, and the server refuses it
      // as cloned.
      counter = 0
    },
  }
}
