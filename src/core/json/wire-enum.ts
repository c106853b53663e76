import { FormatError } from '@/core/errors';

interface WireEnum<M extends string> {
  fromWire(word: string): M;
  toWire(member: M): string;
  readonly members: readonly M[];
}

/** Two-way table between the members of an enumeration and their words on the wire, compared exactly. */
export function wireEnum<M extends string>(prefix: string, wire: Readonly<Record<M, string>>): WireEnum<M> {
  const members = Object.keys(wire) as M[];
  const byWord = new Map(members.map((member) => [wire[member], member]));
  return {
    members,
    toWire: (member) => wire[member],
    fromWire(word) {
      const member = byWord.get(word);
      if (member === undefined) throw new FormatError(prefix + word);
      return member;
    },
  };
}
