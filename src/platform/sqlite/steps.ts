import type { SqlSchema } from '@/platform/ports';

/**
 * A schema as the steps that led to it: the statements of each release that changed it. A tablet takes those that it has
 * not taken yet, so a released step is never edited; whatever changes is a step of its own.
 */
export function steps(...releases: readonly (readonly string[])[]): SqlSchema {
  return {
    version: releases.length,
    async migrate(tx, from) {
      for (const statement of releases.slice(from).flat()) await tx.run(statement);
    },
  };
}
