/** The tax regime of a month, which stays though the company has another one by now. */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { CteSchema } from "#schema/cte/cte_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import { addDays, addMonths } from "../../../../src/core/money/dueDates.ts";
import { ownNotes } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { regimeOnNote } from "../../../../src/modules/nfse/shared/rules.ts";
import { STATE } from "../../../../src/modules/transport/shared/ladingCodes.ts";
import type { Context } from "../../../core/context.ts";
import { daySpan } from "../../../core/zone.ts";
import { issuerOf } from "./issuer.ts";
import { xmlOf } from "./noteXml.ts";
import { readXmlFile } from "./xmlFiles.ts";

/** The regime that the company's notes or freights of the month say, else that of its settings at the end of it. */
export function regimeIn(context: Context, competencia: string): string {
  const first = `${competencia}-01`;
  const last = addDays(addMonths(first, 1), -1);
  const within = (fieldName: string) => [
    { fieldName, fieldType: "DATE_TIME" as const, operator: "GTE" as const, value: first },
    { fieldName, fieldType: "DATE_TIME" as const, operator: "LTE" as const, value: last },
  ];
  const sold = context.records(NfeSchema).first({
    match: { tipo: ownNotes, situacao: "AUTORIZADA" },
    conditions: within("dataHoraEmissao"),
  });
  const carried = context
    .records(CteSchema)
    .first({ match: { situacao: STATE.authorised, importado: false }, conditions: within("dataEmissao") });
  const xml = sold
    ? xmlOf(context, sold)
    : carried && readXmlFile(context.store, context.orgId, "authorised", carried.chave!);
  const stated = /<CRT>(\d)</.exec(xml ?? "")?.[1];
  if (stated) return { 1: "SIMPLES", 4: "INDIVIDUAL" }[stated] ?? "NORMAL";
  const served = context.records(NfseSchema).first({
    match: { situacao: "SITUACAO_AUTORIZADA", importada: false },
    conditions: [...within("dataHoraEmissao"), ...within("dataCompetencia")],
  });
  if (served) return regimeOnNote(served);
  const end = new Date(daySpan(last)!.end).toISOString();
  const versions = context.records(ConfigSchema).versions(context.orgId);
  const settings = (versions.find(({ at }) => at <= end) ?? versions.at(-1))?.data as ConfigJson | undefined;
  return settings?.dfe?.regimeTributario || issuerOf(context).regime;
}

/** Whether the company did not owe ICMS by itself in that month. */
export const wasSimples = (context: Context, competencia: string): boolean =>
  regimeIn(context, competencia) !== "NORMAL";
