/*
 * Sets the service's endpoint and private limits for accounts, among them one hour for a reset
 * token.
 */
import { createHash, randomBytes } from 'node:crypto';
import type { Fields } from './fields';
import { type Actions, audit, type Call, refuse, signedIn, stamp } from './kernel';
import type { SimLetter, SimUser } from './records';
import { endSession, issueTokens, spendRefreshToken } from './sessions';
import { invitationByToken, invitationView, joinByInvitation } from './staff';
import type { ServerWorld } from './world';

export const ENDPOINT = 'https://range.invalid/wp-content/api/rangeV1.php';
const RESET_TOKEN_LIFE_MS = 3_600_000;
const MIN_PASSWORD = 10;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
