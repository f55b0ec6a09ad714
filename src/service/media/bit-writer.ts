/** Writes bit fields with the most significant bit first, as H.264, AAC and MP3 all want them. */
export class BitWriter {
  readonly #chunks: Uint8Array[] = []
  #bytes: number[] = []
  #pending = 0
  #pendingBits = 0

  bits(value: number, count: number): this {
    for (let position = count - 1; position >= 0; position -= 1) {
      this.#pending = (this.#pending << 1) | ((value >>> position) & 1)
      this.#pendingBits += 1
      if (this.#pendingBits < 8) continue
      this.#bytes.push(this.#pending)
      this.#pending = this.#pendingBits = 0
    }
    return this
  }

  flag(isSet: boolean): this {
    return this.bits(Number(isSet), 1)
  }

  /** An unsigned Exp-Golomb code. A signed zero has the same form. */
  golomb(value: number): this {
    const length = 32 - Math.clz32(value + 1)
    return this.bits(0, length - 1).bits(value + 1, length)
  }

  /** Fills the current byte with zeros, then appends whole bytes. */
  alignedBytes(bytes: Uint8Array): this {
    this.bits(0, (8 - this.#pendingBits) % 8)
    this.#chunks.push(Uint8Array.from(this.#bytes), bytes)
    this.#bytes = []
    return this
  }

  finish(): Buffer {
    return Buffer.concat(this.alignedBytes(new Uint8Array()).#chunks)
  }
}
