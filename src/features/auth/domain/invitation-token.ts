import { refusal } from '@/core/api/envelope';

const tokenPattern = /^[A-Za-z0-9_-]{10,256}$/;

/** The token itself, also when the whole link of the letter was pasted. Links to any other address are refused. */
export function normalizeInvitationToken(input: string, endpoint: URL): string {
  const text = input.trim();
  const token = URL.canParse(text) ? tokenOfLink(new URL(text), endpoint) : text;
  if (token !== undefined && tokenPattern.test(token)) return token;
  throw refusal('invalid_invitation_token', 'Вставьте токен приглашения или полную HTTPS-ссылку из письма.', 422);
}

function tokenOfLink(link: URL, endpoint: URL): string | undefined {
  const query = new URLSearchParams(link.search);
  const actions = query.getAll('action');
  const tokens = query.getAll('token');
  query.delete('action');
  query.delete('token');
  const isInvitation =
    link.protocol === 'https:' &&
    link.host === endpoint.host &&
    link.pathname === endpoint.pathname &&
    `${link.username}${link.password}${link.hash}` === '' &&
    sameQuery(query, endpoint.searchParams) &&
    actions.join() === 'invite.info' &&
    tokens.length === 1;
  return isInvitation ? tokens[0]?.trim() : undefined;
}

/** The order of different names does not matter, the order of one name's values does. */
function sameQuery(a: URLSearchParams, b: URLSearchParams): boolean {
  const [left, right] = [new URLSearchParams(a), new URLSearchParams(b)];
  left.sort();
  right.sort();
  return left.toString() === right.toString();
}
