/** Notes when a contact last wrote to one of the company's accounts: for 24 hours after that, Meta allows free text. */
import { phoneDigits } from "../../../../src/modules/messages/shared/addresses.ts";
import type { Context } from "../../../core/context.ts";

const KIND = "messages.LastWord";

/** Time after a customer's message in which free text is allowed on official WhatsApp, Instagram and Facebook. */
const OPEN_FOR = 24 * 3_600_000;

/** Normalises an address, however it was typed. */
export const addressKey = (address: string): string => {
  const text = address.trim().toLowerCase();
  return text.includes("@") || /[a-z]/.test(text) ? text : phoneDigits(text) || text;
};

const idOf = (accountId: string, address: string) => `${accountId} ${addressKey(address)}`;

export function noteWord(context: Context, accountId: string, address: string, at = new Date().toISOString()): void {
  if (!accountId || !address) return;
  const last = lastWordOf(context, accountId, address);
  if (!last || last < at) context.store.put(KIND, context.orgId, { id: idOf(accountId, address), data: { at } });
}

/** The time of the address's last message to the account (an integration's id), or nothing when it never wrote. */
export const lastWordOf = ({ store, orgId }: Context, accountId: string, address: string): string | undefined =>
  store.get(KIND, orgId, idOf(accountId, address))?.data.at as string | undefined;

/** Whether free text can be sent to the address now. */
export const isWindowOpen = (context: Context, accountId: string, address: string, now = Date.now()): boolean =>
  now - Date.parse(lastWordOf(context, accountId, address) ?? "1970-01-01") < OPEN_FOR;
