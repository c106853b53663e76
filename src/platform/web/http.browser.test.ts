/*
 * Runs the shared HTTP contract on the fetch client in a browser, then checks the size limit on a
 * body that declares no length.
 */
import { expect, it } from 'vitest';
import { httpContract } from '@/platform/contracts/http';
import { contractPath } from '@/platform/contracts/http-server';
import { createFetchClient } from './http';

/**
 * Requests to the made-up origin go to the server of the test page.
 */
const client = createFetchClient({ 'https://range.invalid': location.origin });

httpContract(client);

it('stops an answer without a length as soon as it is too large, and tells how far it came', async () => {
  const progress: number[] = [];
  const endless = client.send({
    method: 'GET',
    url: `https://range.invalid${contractPath}endless`,
    headers: {},
    timeoutMs: 5000,
    maxBytes: 40_500,
    onProgress: (received) => progress.push(received),
  });
  await expect(endless).rejects.toMatchObject({ kind: 'tooLarge', status: 200 });
  expect(progress.length).toBeGreaterThan(0);
  // The size is checked before progress is told, so the chunk that breaks the limit is never
  // reported.
  expect(progress.at(-1)).toBeLessThanOrEqual(40_500);
});
