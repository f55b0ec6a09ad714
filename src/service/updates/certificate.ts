/*
 * Makes a P-256 key pair and a self-signed X.509 certificate for it, with the DER bytes put
 * together by hand. Small helpers nest elements within elements, `signOwnCertificate` signs the
 * finished content and wraps the whole as PEM, and `makeCertificate` returns both parts as text.
 * Each call makes a new pair, and nothing is stored here.
 */
import { generateKeyPairSync, type KeyObject, sign } from 'node:crypto'

const DAY_MS = 86_400_000
/**
 * These three are complete elements already, so they go into a sequence as they are.
 */
const SIGNED_WITH_ECDSA = Buffer.from('300a06082a8648ce3d040302', 'hex')
const COMMON_NAME = Buffer.from('0603550403', 'hex')
const OTHER_NAMES = Buffer.from('0603551d11', 'hex')

/** One element of a certificate: its kind, its length and its content. */
function element(kind: number, ...parts: readonly (Buffer | string)[]): Buffer {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part)))
  const { length } = content
  // DER wants the shortest form of a length: 100 is one byte, 200 becomes 0x81, 200, and 300
  // becomes 0x82, 1, 44. Two bytes are the most written here, so content has to stay below 65536
  // bytes.
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.from([kind, ...size]), content])
}
const sequence = (...parts: readonly Buffer[]) => element(0x30, ...parts)
/**
 * Cuts the ISO text down to twelve digits, from a two-digit year to the seconds, and adds the Z.
 */
const utcTime = (time: number) => element(0x17, new Date(time).toISOString().replace(/^..|[-T:]|\..*/g, '') + 'Z')

function signOwnCertificate(publicKey: KeyObject, privateKey: KeyObject): string {
  const name = sequence(element(0x31, sequence(COMMON_NAME, element(0x0c, 'localhost'))))
  const hosts = sequence(element(0x82, 'localhost'), element(0x87, Buffer.from([127, 0, 0, 1])))
  // `name` stands here twice, as issuer and as subject, which makes the certificate self-signed.
  // It is valid from one day back, so a client whose clock runs somewhat late accepts it too.
  const content = sequence(
    element(0xa0, element(0x02, '\x02')),
    element(0x02, '\x01'),
    SIGNED_WITH_ECDSA,
    name,
    sequence(utcTime(Date.now() - DAY_MS), utcTime(Date.now() + DAY_MS)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    element(0xa3, sequence(sequence(OTHER_NAMES, element(0x04, hosts)))),
  )
  // The signature covers exactly the bytes of `content`, so these must not be built again
  // afterwards. The zero byte in front says that the bit string has no unused bits.
  const signature = element(0x03, '\0', sign('sha256', content, privateKey))
  const lines = sequence(content, SIGNED_WITH_ECDSA, signature)
    .toString('base64')
    .match(/.{1,64}/g)!
  return ['-----BEGIN CERTIFICATE-----', ...lines, '-----END CERTIFICATE-----', ''].join('\n')
}

/** For "localhost" and 127.0.0.1, valid for a day. Nobody else trusts it. */
export function makeCertificate(): { readonly key: string; readonly cert: string } {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: signOwnCertificate(publicKey, privateKey),
  }
}
