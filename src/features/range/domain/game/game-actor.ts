/*
 * Converts the person behind a game action between the server's JSON, with `display_name`, and a
 * checked record.
 */
import { Fields, recordFamily } from '@/core/json';
import { publicId, record, text } from '@/core/record';

/** Who created, started or ended a game, or gave a lane more. */
export class RangeGameActor extends record({ id: publicId, displayName: text(190) }) {
  static fromJson(json: unknown): RangeGameActor {
    const f = new Fields(json, recordFamily, 'actor');
    return new RangeGameActor({ id: f.text('id'), displayName: f.text('display_name') });
  }

  /**
   * A key without an object gives undefined; an object that is there must parse, or the whole read
   * fails.
   */
  static fromField(f: Fields, key: string): RangeGameActor | undefined {
    return f.objectOpt(key) && RangeGameActor.fromJson(f.raw(key));
  }

  toJson() {
    return { id: this.id, display_name: this.displayName };
  }
}
