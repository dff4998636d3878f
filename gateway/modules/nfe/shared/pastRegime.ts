/** The tax regime of a month, which stays though the company has another one by now. */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { addDays, addMonths } from "../../../../src/core/money/dueDates.ts";
import { ownNotes } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../../core/context.ts";
import { daySpan } from "../../../core/zone.ts";
import { issuerOf } from "./issuer.ts";
import { xmlOf } from "./noteXml.ts";

/** Whether the company did not owe ICMS by itself: as its notes of the month say, else as its settings were at the end of it. */
export function wasSimples(context: Context, competencia: string): boolean {
  const first = `${competencia}-01`;
  const last = addDays(addMonths(first, 1), -1);
  const issued = context.records(NfeSchema).first({
    match: { tipo: ownNotes, situacao: "AUTORIZADA" },
    conditions: [
      { fieldName: "dataHoraEmissao", fieldType: "DATE_TIME", operator: "GTE", value: first },
      { fieldName: "dataHoraEmissao", fieldType: "DATE_TIME", operator: "LTE", value: last },
    ],
  });
  const stated = issued && /<CRT>(\d)</.exec(xmlOf(context, issued))?.[1];
  if (stated) return stated === "1" || stated === "4";
  const end = new Date(daySpan(last)!.end).toISOString();
  const versions = context.records(ConfigSchema).versions(context.orgId);
  const settings = (versions.find(({ at }) => at <= end) ?? versions.at(-1))?.data as ConfigJson | undefined;
  const { regime } = issuerOf(context);
  return (settings?.dfe?.regimeTributario || regime) !== "NORMAL";
}
