/*
 * Pins down the envelope format byte by byte and checks how messages are cut and joined. The first
 * group covers the codec alone, with fixed hex strings for the layout and the refusals. The second
 * feeds encoded fragments to a reassembler whose clock the test sets by hand, so the timeout needs
 * no waiting.
 */
import { describe, expect, it } from 'vitest';
import { bytesOfHex, hex } from '@/core/bytes';
import { TargetEnvelopeCodec, TargetEnvelopeReassembler } from '.';

/**
 * As long as a message may be, with each byte equal to its index.
 */
const body = Uint8Array.from({ length: 128 }, (_, index) => index);

function fragments(transactionId = 4): Uint8Array[] {
  // A limit of 20 leaves 8 bytes beside the 12 of the header, so the 24 bytes make three fragments
  // at offsets 0, 8 and 16.
  return TargetEnvelopeCodec.encode(body.subarray(0, 24), 'event', transactionId, 20);
}

describe('an envelope', () => {
  it('has the layout that hubs in the field speak', () => {
    const [value] = TargetEnvelopeCodec.encode(Uint8Array.of(1), 'fleetRequest', 5, 185);
    // In order: magic b7, version 01, kind 30 (48), flags 03 for first and last at once,
    // transaction 05000000, length 0100, offset 0000 and the data byte 01. Numbers are
    // little-endian.
    expect(hex(value ?? body)).toBe('b7013003050000000100000001');
  });

  it('cuts a long message to the size of one write and marks its ends', () => {
    const sent = TargetEnvelopeCodec.encode(body, 'rawRequest', 0xffffffff, 20).map(TargetEnvelopeCodec.decodeFragment);
    expect(sent.map((fragment) => fragment.offset)).toEqual(Array.from({ length: 16 }, (_, index) => index * 8));
    expect(sent.map((fragment) => fragment.flags)).toEqual([1, ...Array(14).fill(0), 2]);
    // A limit of 13 is the smallest allowed and leaves one data byte for each fragment.
    expect(TargetEnvelopeCodec.encode(body, 'hello', 1, 13)).toHaveLength(128);
  });

  it.each([
    ['an empty message', 0, 20, 'body.length'],
    ['a message too long', 129, 20, 'body.length'],
    ['a write too small for any data', 5, 12, 'valueLimit'],
  ])('is not made of %s', (_, length, limit, argument) => {
    expect(() => TargetEnvelopeCodec.encode(new Uint8Array(length), 'hello', 1, limit)).toThrow(
      expect.objectContaining({ argument }),
    );
  });

  // The rows are variations of the valid envelope above. The last two both carry the unknown kind
  // 0x40; the first of them also lacks its first mark, and the bounds error wins because the kind
  // is looked up last.
  it.each([
    ['b70130030500000001000000', 'Target Hub fragment is too short'],
    ['b6013003050000000100000001', 'Invalid Target Hub envelope magic'],
    ['b7023003050000000100000001', 'Unsupported Target Hub envelope version'],
    ['b7013013050000000100000001', 'Invalid Target Hub envelope flags'],
    ['b7013003050000000000000001', 'Invalid Target Hub fragment bounds'],
    ['b7013001050000008100000001', 'Invalid Target Hub fragment bounds'],
    ['b7013003050000000200000001', 'Invalid Target Hub fragment bounds'],
    ['b7014002050000000200000001', 'Invalid Target Hub fragment bounds'],
    ['b7014003050000000100000001', 'Unsupported Target Hub envelope kind 0x40'],
  ])('is refused as %s', (value, message) => {
    expect(() => TargetEnvelopeCodec.decodeFragment(bytesOfHex(value))).toThrow(message);
  });
});

describe('the reassembly of fragments', () => {
  const collector = () => {
    const clock = { ms: 0 };
    const reassembler = new TargetEnvelopeReassembler(() => clock.ms);
    const add = (value: Uint8Array | undefined) => reassembler.add(value ?? new Uint8Array());
    return { clock, add };
  };

  it('gives the message back, with the flags that belong to it', () => {
    const { add } = collector();
    // Byte 3 holds the flags. Both message bits are added to the fragments, and they alone remain
    // in the result while the marks 1 and 2 are gone.
    const marked = fragments().map((value) => value.with(3, (value[3] ?? 0) | 0x0c));
    expect(marked.map(add)).toEqual([
      undefined,
      undefined,
      { kind: 'event', flags: 0x0c, transactionId: 4, body: body.slice(0, 24) },
    ]);
  });

  it('drops a message with a repeated, missing or foreign fragment and takes the next one', () => {
    const { add } = collector();
    const [first, second, third] = fragments();
    add(first);
    add(second);
    // The second fragment starts at 8, but 16 bytes are already there. The refusal drops the whole
    // message, so the third one then counts as a continuation of nothing.
    expect(() => add(second)).toThrow('Target Hub fragment gap or overlap');
    expect(() => add(third)).toThrow('Unexpected continuation fragment');
    add(first);
    expect(() => add(third)).toThrow('Target Hub fragment gap or overlap');
    add(first);
    // Agrees with the message under way in everything but the transaction.
    expect(() => add(fragments(5)[1])).toThrow('Interleaved Target Hub message');
    expect([first, second, third].map(add).at(-1)).toBeDefined();
  });

  it('lets a new message replace one that was never finished', () => {
    const { add } = collector();
    add(fragments(4)[0]);
    expect(fragments(5).map(add).at(-1)?.transactionId).toBe(5);
  });

  it('forgets half a message after two seconds without a fragment', () => {
    const { add, clock } = collector();
    const [first, second, third] = fragments();
    add(first);
    // 1999 ms is still in time, and the fragment restarts the wait. At 3999 exactly 2000 ms have
    // passed since then, which is too late.
    clock.ms = 1999;
    add(second);
    clock.ms = 3999;
    expect(() => add(third)).toThrow('Unexpected continuation fragment');
  });
});
