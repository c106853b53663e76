import type { RangeWorld } from '../worlds';

/** One of the calls with which a person or a journey turns the range. */
export async function askWorld(world: RangeWorld, method: string, path: string, body?: object) {
  const bytes = body && new TextEncoder().encode(JSON.stringify(body));
  const answer = await world.handle({ method, url: `/__range/${path}`, headers: {}, body: bytes });
  if (answer === 'dropped') throw new Error('No answer.');
  return { status: answer.status, content: JSON.parse(new TextDecoder().decode(answer.body)) };
}
