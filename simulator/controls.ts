import { Fields } from './server/fields';
import { refuseField } from './server/server-error';

/** What a person or a test can do to a thing of the range, by name, in the order in which one request does it. */
export type Controls<T> = Readonly<Record<string, (of: T, value: Fields, name: string) => void>>;

export function carryOut<T>(controls: Controls<T>, of: T, body: Readonly<Record<string, unknown>>): void {
  for (const name of Object.keys(body)) if (!Object.hasOwn(controls, name)) refuseField(name, 'unknown');
  const value = new Fields(body);
  for (const [name, apply] of Object.entries(controls)) if (value.sent(name)) apply(of, value, name);
}
