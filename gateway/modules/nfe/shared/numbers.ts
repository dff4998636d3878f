/** Numbers of notes, consecutive for each kind and series, including numbers used by other systems. */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type { ConfigNfceJson } from "#schema/config/fiscal_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { OwnNote } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../../core/context.ts";
import { settingsOf } from "./notes.ts";

type Settings = NonNullable<ConfigJson["dfe"]>;

/** Numbers used outside this system, for instance by a former one, as reported by the authority. */
const TAKEN = "gateway.NfeTakenNumber";
const seriesKey = (tipo: string, serie: number) => `${tipo}-${serie}`;

/** All such numbers of a series, unsorted. */
export function numbersElsewhere({ store, orgId: own }: Context, tipo: string, serie: number, orgId = own): number[] {
  // Older records have only the last number, `numero`.
  const { numero = 0, numeros = [numero] } = (store.get(TAKEN, orgId, seriesKey(tipo, serie))?.data ?? {}) as {
    numero?: number;
    numeros?: number[];
  };
  return numeros;
}

export function takenElsewhere(context: Context, tipo: string, serie: number, numero: number): void {
  const numeros = [...new Set([...numbersElsewhere(context, tipo, serie), numero])];
  context.store.put(TAKEN, context.orgId, { id: seriesKey(tipo, serie), data: { numeros } });
}

/** The next free number of a series, at least that of the settings. */
function after(
  last: number,
  context: Context,
  tipo: OwnNote,
  serie: number,
  dfe: Settings = {},
  orgId = context.orgId,
): number {
  const { seriePadrao, proximoNumero } = dfe[settingsOf[tipo]] ?? {};
  return Math.max(
    last + 1,
    Math.max(...numbersElsewhere(context, tipo, serie, orgId)) + 1,
    serie === Number(seriePadrao || 1) ? Number(proximoNumero ?? 0) : 0,
  );
}

/** Reserves the number of a note that is about to be sent. */
export const nextNumber = (context: Context, tipo: OwnNote, serie: number, dfe?: Settings): number =>
  after(context.records(NfeSchema).nextNumber("numero", { tipo, serie }) - 1, context, tipo, serie, dfe);

/** The next number of a series, without reserving it. */
export const comingNumber = (context: Context, tipo: OwnNote, serie: number): number =>
  after(
    context.records(NfeSchema).lastNumber("numero", { tipo, serie }),
    context,
    tipo,
    serie,
    context.records(ConfigSchema).find(context.orgId)?.dfe,
  );

/** The settings with the actual next numbers. */
export function withNextNumbers(context: Context, dfe: Settings, orgId = context.orgId): Settings {
  const shown = (tipo: OwnNote) => {
    const settings = dfe[settingsOf[tipo]];
    if (!settings) return settings;
    const serie = Number(settings.seriePadrao || 1);
    return {
      ...settings,
      proximoNumero: after(
        context.records(NfeSchema, orgId).lastNumber("numero", { tipo, serie }),
        context,
        tipo,
        serie,
        dfe,
        orgId,
      ),
    };
  };
  return { ...dfe, nfeConfig: shown("nfe"), nfceConfig: shown("nfce") };
}

/** After a change of the series, starts with its own numbers, unless one was typed. */
export function forOtherSeries(next: Settings, before: Settings): Settings {
  const changed = <Member extends "nfeConfig" | "nfceConfig" | "nfseConfig" | "cteConfig" | "mdfeConfig">(
    member: Member,
  ): Settings[Member] => {
    const [now, old] = [next[member], before[member]] as Pick<ConfigNfceJson, "seriePadrao" | "proximoNumero">[];
    const isOther = now && Number(now.seriePadrao || 1) !== Number(old?.seriePadrao || 1);
    return (
      isOther && Number(now.proximoNumero ?? 0) === Number(old?.proximoNumero ?? 0) ? { ...now, proximoNumero: 1 } : now
    ) as Settings[Member];
  };
  return {
    ...next,
    nfeConfig: changed("nfeConfig"),
    nfceConfig: changed("nfceConfig"),
    nfseConfig: changed("nfseConfig"),
    cteConfig: changed("cteConfig"),
    mdfeConfig: changed("mdfeConfig"),
  };
}
