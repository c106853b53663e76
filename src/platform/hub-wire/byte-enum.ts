/** Two-way table between the members of an enumeration and their byte on the wire. */
export interface ByteEnum<M extends string> {
  readonly members: readonly M[];
  fromWire(value: number): M;
  toWire(member: M): number;
}

/** `otherwise` answers for a byte without a member, or throws. */
export function byteEnum<M extends string>(
  wire: Readonly<Record<M, number>>,
  otherwise: (value: number) => M,
): ByteEnum<M> {
  const members = Object.keys(wire) as M[];
  const byValue = new Map(members.map((member) => [wire[member], member]));
  return {
    members,
    toWire: (member) => wire[member],
    fromWire: (value) => byValue.get(value) ?? otherwise(value),
  };
}
