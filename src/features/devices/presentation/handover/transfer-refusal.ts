import { messageOf } from '@/core/errors';
import { byCode, operatorText } from '@/core/ui';

type Texts = Parameters<typeof byCode>[1];

/** Why a board did not come here: the screen's own words for a code, else the server's, else `fallback`. */
export function transferRefusal(error: unknown, texts: Texts, fallback: string): string {
  return byCode(error, [...texts, [['handover_code_invalid'], messageOf(error)]]) ?? operatorText(error, fallback);
}
