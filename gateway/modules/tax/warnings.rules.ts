/** Warns users some days before the company can no longer issue notes, such as because its certificate expires, or issues wrong ones. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { addDays, daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { ownNotes } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { regimeOf } from "../../../src/modules/tax/shared/itemTaxes.ts";
import { FUEL, FUEL_PAID, missingCbs, missingFuel, missingFuelIcms } from "../../../src/modules/tax/shared/reform.ts";
import { Context } from "../../core/context.ts";
import { defineEvent, members, notify } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { everyDay } from "../../core/starting.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { firstDayWithoutCbs, firstDayWithoutFuel, firstDayWithoutFuelIcms } from "./shared/rates.ts";

const stopping = defineEvent({
  key: "fiscal.emissao",
  name: "Emissão de notas em risco",
  description: "O certificado digital está para vencer, ou falta uma alíquota do próximo ano",
  group: "fiscal",
});

/** Days before the date on which users are warned; -1 is the day after it. */
const STEPS = [-1, 1, 7, 15, 30];
const TOLD = "gateway.EmissionWarning";

interface Stop {
  /** The last day on which notes can be issued. */
  last: Day;
  title: string;
  body: string;
  actionUrl?: string;
}

/** Whether anything that the company sells is taxed so. Profiles that nothing uses are there as well. */
function sells(context: Context, ...classificacaoTributaria: string[]): boolean {
  const profiles = context.records(TributacaoSchema).list({ match: { classificacaoTributaria } });
  const tributacaoId = profiles.map(({ id }) => id!);
  return (
    tributacaoId.includes(issuerOf(context).config.dfe?.tributacaoId ?? "") ||
    [ProdutoSchema, CategoriaSchema].some((schema) => context.records(schema).exists({ match: { tributacaoId } }))
  );
}

function stopsOf(context: Context, day: Day): Record<string, Stop> {
  const { regime, config } = issuerOf(context);
  const { validade } = config.dfe?.certificado ?? {};
  // Without a certificate the company issues no notes, so there is nothing to warn about.
  if (!validade) return {};
  const last = dayOf(validade);
  const certificate: Stop = {
    last,
    title: `O certificado digital ${last < day ? "venceu" : "vence"} em ${dayText(last)}`,
    body:
      last < day
        ? "Instale o renovado para voltar a emitir notas."
        : "Renove e instale o novo antes disso para não parar de emitir notas.",
    actionUrl: "/configuracoes?aba=fiscal",
  };
  const withoutIcms = sells(context, FUEL, FUEL_PAID) ? firstDayWithoutFuelIcms(day) : undefined;
  const always = {
    certificate,
    ...(withoutIcms && {
      fuelIcms: {
        last: addDays(withoutIcms, -1),
        title: `O ICMS fixo dos combustíveis de ${withoutIcms.slice(0, 4)} ainda não está no sistema`,
        body: missingFuelIcms(withoutIcms),
        actionUrl: "/tributacoes",
      },
    }),
  };
  if (regimeOf(regime) !== "NORMAL") return always;
  const withoutCbs = firstDayWithoutCbs(day);
  const withoutFuel = sells(context, FUEL) ? firstDayWithoutFuel(day) : undefined;
  return {
    ...always,
    ...(withoutCbs && {
      cbs: {
        last: addDays(withoutCbs, -1),
        title: `Sem a alíquota da CBS, a empresa não emite notas a partir de ${dayText(withoutCbs)}`,
        body: missingCbs(withoutCbs),
        actionUrl: "/assistente-fiscal",
      },
    }),
    ...(withoutFuel && {
      fuel: {
        last: addDays(withoutFuel, -1),
        title: `Sem IBS e CBS por unidade, combustíveis não saem em notas a partir de ${dayText(withoutFuel)}`,
        body: missingFuel(withoutFuel),
        actionUrl: "/tributacoes",
      },
    }),
  };
}

/** Those who look after the company's settings. */
const keepers = (context: Context): string[] =>
  members(context)
    .filter((user) => new Context(context.store, { user, orgId: context.orgId }).can("sistema.config.altera"))
    .map(({ id = "" }) => id);

export function warnOfStops(context: Context, day: Day = today()): void {
  const { store, orgId } = context;
  for (const [id, { last, ...notice }] of Object.entries(stopsOf(context, day))) {
    const step = STEPS.find((days) => daysBetween(day, last) <= days);
    const told = store.get(TOLD, orgId, id)?.data;
    if (step === undefined || (told?.last === last && Number(told.step) <= step)) continue;
    context.transaction(() => {
      store.put(TOLD, orgId, { id, data: { last, step } });
      notify(
        context,
        { event: stopping, priority: "PRIORITY_URGENT", tag: `fiscal.emissao.${id}`, ...notice },
        keepers(context),
      );
    });
  }
}
everyDay(warnOfStops);

/** A new regime holds from the first of a month, and notes that issue themselves may have left before anybody has entered it. */
followRecords((store, { typeName }, { org, action, before }) => {
  const known = typeName === ConfigSchema.typeName && (before as ConfigJson | undefined)?.dfe?.regimeTributario;
  if (!known || action === "delete") return;
  const context = new Context(store, { orgId: org });
  if (issuerOf(context).regime === known) return;
  const since = (fieldName: string) => [
    { fieldName, fieldType: "DATE_TIME" as const, operator: "GTE" as const, value: `${today().slice(0, 7)}-01` },
  ];
  const served = context.records(NfseSchema).count({
    match: { situacao: "SITUACAO_AUTORIZADA", importada: false },
    conditions: since("dataCompetencia"),
  });
  const sold = context.records(NfeSchema).count({
    match: { tipo: ownNotes, situacao: "AUTORIZADA" },
    conditions: since("dataHoraEmissao"),
  });
  if (!served && !sold) return;
  const count = countText(served + sold, "nota deste mês saiu", "notas deste mês saíram");
  const notice = {
    event: stopping,
    title: `O regime tributário mudou, e ${count} no anterior`,
    body: "As próximas saem no novo. Se ele já valia no dia dessas notas, cancele ou substitua cada uma.",
    actionUrl: served ? "/nfse" : "/nfe",
  };
  notify(context, notice, keepers(context));
});
