import { createHash, createPublicKey, type JsonWebKey, verify } from 'node:crypto'
import type { PasskeyCredential } from '#accounts/records.ts'
import { type Cbor, readCbor } from './cbor.ts'

export const ALGORITHMS = [-7, -8, -257]

/** What the server remembers of a key. */
export interface PasskeyKey {
  id: string
  key: JsonWebKey
  algorithm: number
  counter: number
  /** Kept by a password manager on several devices. */
  synced: boolean
}

/** What an answer must have been made for. */
export interface Expected {
  challenge: string
  /** Scheme, host and port of the page. */
  origin: string
}

const bytes = (text: string) => Buffer.from(text, 'base64url')
const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest()

const USER_PRESENT = 1
const BACKED_UP = 16

/** An answer that does not hold; why is of no use to whoever sent it. */
export class PasskeyError extends Error {}

function check(holds: boolean, what: string): asserts holds {
  if (!holds) throw new PasskeyError(what)
}

function checkClientData(json: Buffer, type: string, { challenge, origin }: Expected): void {
  const data = JSON.parse(json.toString())
  check(data.type === type, 'type')
  check(data.challenge === challenge, 'challenge')
  check(data.origin === origin, 'origin')
}

function checkAuthenticator(data: Buffer, { origin }: Expected): { flags: number; counter: number } {
  check(data.length >= 37, 'authenticator data')
  check(data.subarray(0, 32).equals(sha256(new URL(origin).hostname)), 'relying party')
  const flags = data.readUInt8(32)
  check((flags & USER_PRESENT) !== 0, 'user presence')
  return { flags, counter: data.readUInt32BE(33) }
}

/** A COSE key as JWK. */
function importKey(cose: Cbor): { key: JsonWebKey; algorithm: number } {
  check(cose instanceof Map, 'key')
  const part = (label: number) => {
    const value = cose.get(label)
    check(Buffer.isBuffer(value), 'key')
    return value.toString('base64url')
  }
  const algorithm = cose.get(3)
  if (algorithm === -7) return { algorithm, key: { kty: 'EC', crv: 'P-256', x: part(-2), y: part(-3) } }
  if (algorithm === -8) return { algorithm, key: { kty: 'OKP', crv: 'Ed25519', x: part(-2) } }
  if (algorithm === -257) return { algorithm, key: { kty: 'RSA', n: part(-1), e: part(-2) } }
  throw new PasskeyError('algorithm')
}

/** Malformed input and a wrong answer are the same to callers. */
function guarded<T>(read: () => T): T {
  try {
    return read()
  } catch (error) {
    throw error instanceof PasskeyError ? error : new PasskeyError('malformed', { cause: error })
  }
}

/** The new key of a registration. */
export const readRegistration = ({ response }: PasskeyCredential, expected: Expected): PasskeyKey =>
  guarded(() => {
    check('attestationObject' in response, 'registration')
    checkClientData(bytes(response.clientDataJSON), 'webauthn.create', expected)
    const { value: attestation } = readCbor(bytes(response.attestationObject))
    const data = attestation instanceof Map ? attestation.get('authData') : undefined
    check(Buffer.isBuffer(data), 'attestation')
    const { flags, counter } = checkAuthenticator(data, expected)
    // Behind the counter: 16 bytes that name the model, the length of the id, the id, the key.
    const start = 55
    const end = start + data.readUInt16BE(53)
    return {
      id: data.subarray(start, end).toString('base64url'),
      ...importKey(readCbor(data, end).value),
      counter,
      synced: (flags & BACKED_UP) !== 0,
    }
  })

/** Checks a signature; answers the authenticator's new counter. */
export const checkAssertion = (
  { response }: PasskeyCredential,
  { key, algorithm }: Pick<PasskeyKey, 'key' | 'algorithm'>,
  expected: Expected,
): number =>
  guarded(() => {
    check('signature' in response, 'assertion')
    const client = bytes(response.clientDataJSON)
    const data = bytes(response.authenticatorData)
    checkClientData(client, 'webauthn.get', expected)
    const { counter } = checkAuthenticator(data, expected)
    const signed = Buffer.concat([data, sha256(client)])
    const hash = algorithm === -8 ? null : 'sha256'
    check(verify(hash, signed, createPublicKey({ key, format: 'jwk' }), bytes(response.signature)), 'signature')
    return counter
  })
