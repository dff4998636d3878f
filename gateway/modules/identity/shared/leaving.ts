/**
 * Lists open work of a user who leaves the company, or is blocked, so that the one who removes him knows of it. Each module
 * adds its own: `leavesBehind((context, userId) => "3 conversas em aberto")`.
 */
import type { Context } from "../../../core/context.ts";

type Look = (context: Context, userId: string) => string;
const looks: Look[] = [];

export const leavesBehind = (look: Look): void => void looks.push(look);

export const leftBy = (context: Context, userId: string): string[] =>
  looks.map((look) => look(context, userId)).filter(Boolean);

type End = (context: Context, userId: string) => void;
const ends: End[] = [];

/** Registers work that runs when a membership ends; what it ends does not come back with the user. `context` is the company's. */
export const endsWithLeaving = (end: End): void => void ends.push(end);

export const endWith = (context: Context, userId: string): void => ends.forEach((end) => end(context, userId));
