/** Numbers of bills of lading and manifests, each counted by series. */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { CteSchema } from "#schema/cte/cte_pb.js";
import { MdfeSchema } from "#schema/mdfe/mdfe_pb.js";
import type { Context } from "../../../core/context.ts";
import type { Objection } from "../../../core/counterparts.ts";
import type { Records } from "../../../core/records.ts";

type Settings = NonNullable<ConfigJson["dfe"]>;
type Kind = "cteConfig" | "mdfeConfig";

const seriesOf = (dfe: Settings, kind: Kind): number => Number(dfe[kind]?.seriePadrao || 1);

/** The next number, or the one in the settings if it is higher. */
const notBelow = (number: number, dfe: Settings, kind: Kind, serie: number): number =>
  Math.max(number, serie === seriesOf(dfe, kind) ? Number(dfe[kind]?.proximoNumero ?? 0) : 0);

/** The records of either kind, with their common members. */
const records = (
  context: Context,
  kind: Kind,
  orgId = context.orgId,
): Pick<Records<typeof CteSchema>, "lastNumber" | "nextNumber"> =>
  (kind === "cteConfig" ? context.records(CteSchema, orgId) : context.records(MdfeSchema, orgId)) as Records<
    typeof CteSchema
  >;

/** Takes the next number for a document that is about to be sent. */
export const nextNumber = (context: Context, kind: Kind, serie: number): number =>
  notBelow(
    records(context, kind).nextNumber("numero", { serie }),
    context.records(ConfigSchema).find(context.orgId)?.dfe ?? {},
    kind,
    serie,
  );

/** The authority's code for a number that another document has. */
const TAKEN = "539";

/** The members after a refusal: if another system has used the number, it is removed, so that the next try takes a new one. */
export const afterRefusal = (
  { code, text }: Objection,
  numero?: number,
): { text: string; left: { numero?: number; chave?: string } } =>
  code === TAKEN
    ? {
        text: `${text}. O número ${numero} é de um documento de outro sistema: transmita de novo, e este recebe o próximo. Se há outros números usados, informe o próximo nas configurações fiscais.`,
        left: { numero: 0, chave: "" },
      }
    : { text, left: {} };

/** The settings with the numbers that will be used next. */
export function withNextTransportNumbers(context: Context, dfe: Settings, orgId = context.orgId): Settings {
  const shown = <Member extends Kind>(kind: Member): Settings[Member] => {
    const serie = seriesOf(dfe, kind);
    return (
      dfe[kind] && {
        ...dfe[kind],
        proximoNumero: notBelow(records(context, kind, orgId).lastNumber("numero", { serie }) + 1, dfe, kind, serie),
      }
    );
  };
  return { ...dfe, cteConfig: shown("cteConfig"), mdfeConfig: shown("mdfeConfig") };
}
