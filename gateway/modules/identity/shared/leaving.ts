/**
 * What would wait for somebody who leaves the company, or may no longer sign in. Each area tells its own, so that whoever
 * takes him out learns it before: `leavesBehind((context, userId) => "3 conversas em aberto")`.
 */
import type { Context } from "../../../core/context.ts";

type Look = (context: Context, userId: string) => string;
const looks: Look[] = [];

export const leavesBehind = (look: Look): void => void looks.push(look);

export const leftBy = (context: Context, userId: string): string[] =>
  looks.map((look) => look(context, userId)).filter(Boolean);

type End = (context: Context, userId: string) => void;
const ends: End[] = [];

/** What ends for good with somebody's place in the company: it does not come back with him. `context` is the company's. */
export const endsWithLeaving = (end: End): void => void ends.push(end);

export const endWith = (context: Context, userId: string): void => ends.forEach((end) => end(context, userId));
