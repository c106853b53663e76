import { RangeApiException } from './envelope';

/*
 * Each of these decides about another step. A wider set would queue, retry or hide a real refusal,
 * so they stay apart although they look alike.
 */

const pages = ['http_error', 'invalid_content_type'];
/** Nothing in them is of the range server's own making. */
const garbled = [...pages, 'invalid_response', 'unexpected_http_status', 'response_too_large'];
const unreachable = ['transport_error', 'request_timeout', 'session_refresh_timeout'];
const accessRefused = [
  'forbidden',
  'organization_forbidden',
  'location_forbidden',
  'organization_not_found',
  'location_not_found',
];

function hasCode(error: unknown, codes: readonly string[]): error is RangeApiException {
  return error instanceof RangeApiException && codes.includes(error.code);
}

function statusOf(error: unknown): number | undefined {
  return error instanceof RangeApiException ? error.statusCode : undefined;
}

function isServerFault(error: unknown): boolean {
  return (statusOf(error) ?? 0) >= 500;
}

/** No answer arrived. */
export function isUnreachable(error: unknown): boolean {
  return hasCode(error, unreachable);
}

/** The person may not do this at the place, or not any more. */
export function isAccessRefused(error: unknown): boolean {
  return hasCode(error, accessRefused);
}

/** The same of a refusal of which only the code is kept. */
export function isAccessCode(code: string | undefined): boolean {
  return code !== undefined && accessRefused.includes(code);
}

/** Something else may have answered: a firewall, or the sign-in page of a public network. */
export function isForeignAnswer(error: unknown): boolean {
  return hasCode(error, garbled);
}

export function mayUseCachedDevices(error: unknown): boolean {
  return (
    isUnreachable(error) ||
    isForeignAnswer(error) ||
    hasCode(error, ['session_refresh_failed', 'network_unavailable', 'upstream_unavailable']) ||
    [408, 429].includes(statusOf(error) ?? 0) ||
    isServerFault(error)
  );
}

export function mayRetryBinding(error: unknown): boolean {
  return (
    isUnreachable(error) ||
    hasCode(error, [
      'session_refresh_failed',
      'network_unavailable',
      'upstream_unavailable',
      'device_not_found',
      ...pages,
    ]) ||
    statusOf(error) === 429 ||
    isServerFault(error)
  );
}

export function mayUseStoredGame(error: unknown): boolean {
  if (!(error instanceof RangeApiException)) return false;
  return (
    isForeignAnswer(error) ||
    error.statusCode === undefined ||
    isServerFault(error) ||
    hasCode(error, [...unreachable, 'temporary_failure'])
  );
}

export function looksOffline(error: unknown): boolean {
  return isUnreachable(error) || hasCode(error, ['network_required', 'network_unavailable']);
}
