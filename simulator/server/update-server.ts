import type { ServerWorld } from './world';

/** The catalogue actions as `delay` and `fail` name them; undefined for the files behind the links. */
export function updateServerAction(path: string): 'update.app' | 'update.boards' | 'update.targets' | undefined {
  if (path === '/programm_update/app/range/version.json') return 'update.app';
  if (path === '/programm_update/firmware/boards/version.json') return 'update.boards';
  if (path === '/programm_update/firmware/targets/version.json') return 'update.targets';
  return undefined;
}

export interface UpdateFile {
  readonly contentType: string;
  readonly body: Uint8Array | string;
}

/** What the update server has at a path; undefined: nothing (404). */
export function updateServerFile(_world: ServerWorld, _path: string): UpdateFile | undefined {
  return undefined;
}
