/*
 * Hands each note back unchanged, as the same object, without adding taxes.
 */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { Context } from "../../../core/context.ts";
import type { Issuer } from "./issuer.ts";

export const withTaxes = (_context: Context, note: NfeJson, _issuer: Issuer): NfeJson => note;
