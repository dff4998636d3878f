/**
 * Calculates all amounts of a note of services. Like the authority, it calculates taxes on the sum of items with the same rate, and then splits
 * them.
 */
import type { ImpostosServicoJson, NfseJson, ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import {
  addCents,
  fromCents,
  lineTotal,
  percentOf,
  round,
  share,
  toCents,
  type Cents,
} from "../../../src/core/money/money.ts";
import {
  issRate,
  owesIss,
  regimeOnNote,
  withholdingCode,
  withholdsPisCofins,
} from "../../../src/modules/nfse/shared/rules.ts";
import { classificationOf, FULLY_TAXED, missingCbs, PIS_COFINS_END } from "../../../src/modules/tax/shared/reform.ts";
import type { Context } from "../../core/context.ts";
import type { Issuer } from "../nfe/shared/issuer.ts";
import { goneProfile, profileOf } from "../tax/shared/profiles.ts";
import { lacksCbs, ratesOn } from "../tax/shared/rates.ts";
import { untaxedByReform } from "./property.ts";

/** Calculates a tax on the sum of rows with the same rate; answers the cents of each row. */
function onGroups(bases: readonly Cents[], rates: readonly number[]): Cents[] {
  const result: Cents[] = bases.map(() => 0);
  for (const rate of new Set(rates)) {
    const places = rates.flatMap((other, place) => (other === rate ? [place] : []));
    const whole = percentOf(addCents(places.map((place) => bases[place])), rate);
    const shares = share(
      whole,
      places.map((place) => fromCents(bases[place])),
    );
    places.forEach((place, index) => (result[place] = shares[index]));
  }
  return result;
}

const serviceOf = (context: Context, { servicoId }: ServicoItemJson) =>
  servicoId ? context.records(ServicoSchema).find(servicoId) : undefined;

const serviceProfile = (context: Context, item: ServicoItemJson): TributacaoJson | undefined =>
  profileOf(context, { tributacaoId: serviceOf(context, item)?.tributacao?.tributacaoId });

/** Services with a deleted tax profile. */
export const goneProfiles = (context: Context, { servicos = [] }: NfseJson): string[] => [
  ...new Set(
    servicos.flatMap((item) => {
      const { nome, tributacao = {} } = serviceOf(context, item) ?? {};
      return goneProfile(context, tributacao, `serviço "${nome}"`);
    }),
  ),
];

const dayOfNote = ({ dataCompetencia }: NfseJson) => dayOf(dataCompetencia || new Date());

/** Whether the note shows IBS and CBS, which some companies must and others may do. */
const showsReform = (note: NfseJson, { config }: Issuer): boolean =>
  regimeOnNote(note) === "NORMAL" || Boolean(config.dfe?.destacaIbsCbs) || Boolean(note.ibsCbsHabilitado);

/** Error if the year's CBS rate is unknown, but must be shown. */
export function missingRates(note: NfseJson, regime = regimeOnNote(note)): string | undefined {
  const day = dayOfNote(note);
  return regime === "NORMAL" && lacksCbs(day) ? missingCbs(day) : undefined;
}

/** ISS of each service, after deductions and the city's benefit. */
function issOf(note: NfseJson, values: readonly Cents[], issuer: Issuer) {
  const { servicos = [], deducoes = {}, tributacaoMunicipal } = note;
  const value = addCents(values);
  const proven = addCents((deducoes.documentos ?? []).map(({ valorDeducao }) => toCents(valorDeducao)));
  const deduction = proven || toCents(deducoes.valor) || percentOf(value, deducoes.percentual);
  const benefit = tributacaoMunicipal?.beneficioMunicipal;
  const reduction = toCents(benefit?.valorReducao) || percentOf(value - deduction, benefit?.percentualReducao);
  const shared = share(deduction + reduction, values.map(fromCents));
  const bases = values.map((cents, place) =>
    Math.max(0, cents - toCents(servicos[place].impostos?.valorDeducoes) - shared[place]),
  );
  const rates = servicos.map((item) => issRate(note, item, issuer.config.dfe?.nfseConfig?.iss));
  return { bases, rates, amounts: onGroups(bases, rates) };
}

/** PIS and COFINS, for which a note has only one code and rate. */
function contributionsOf(note: NfseJson, value: Cents, profile: TributacaoJson | undefined) {
  const isOutsideSimples = note.regApTribSn === "REGIME_APURACAO_SN_TODOS_FORA" && note.optanteSimplesNacional;
  const ofRegime = profile?.pisCofinsPorRegime?.[isOutsideSimples ? "NORMAL" : regimeOnNote(note)];
  const codes = ofRegime
    ? { cst: ofRegime.cst, aliquotaPis: ofRegime.pisAliquota ?? 0, aliquotaCofins: ofRegime.cofinsAliquota ?? 0 }
    : note.pisCofins;
  const isCharged = dayOfNote(note) < PIS_COFINS_END;
  return {
    codes,
    pis: isCharged ? percentOf(value, codes?.aliquotaPis) : 0,
    cofins: isCharged ? percentOf(value, codes?.aliquotaCofins) : 0,
    isWithheld: withholdsPisCofins(note.pisCofins?.tipoRetencao) && isCharged,
  };
}

/** Rates of IBS and CBS for a service, with the reductions of its classification. */
function reformRatesOf(note: NfseJson, profile: TributacaoJson | undefined, published: ReturnType<typeof ratesOn>) {
  const code = note.ibscbs?.valores?.trib?.cClassTrib || profile?.classificacaoTributaria || FULLY_TAXED;
  const found = classificationOf(code);
  // For unknown codes, the first digit tells whether they are taxed.
  const isTaxed = found ? found.exigeTributacao : /^[02]/.test(code);
  const effective = (rate = 0, reduced: unknown = 0) => (isTaxed ? round(rate * (1 - Number(reduced) / 100), 4) : 0);
  return {
    state: effective(published?.ibsUf, found?.reducaoIbs),
    city: effective(published?.ibsMunicipio, found?.reducaoIbs),
    cbs: effective(published?.cbs, found?.reducaoCbs),
  };
}

export function withTaxes(context: Context, note: NfseJson, issuer: Issuer): NfseJson {
  const { servicos = [], impostos = {}, tributacaoMunicipal } = note;
  const gross = servicos.map(({ valorUnitario, quantidade }) => lineTotal(valorUnitario, quantidade));
  const own = servicos.map(({ descontoIncondicional }) => toCents(descontoIncondicional));
  const before = gross.map((cents, place) => cents - own[place]);
  const general = share(toCents(note.descontoGeral), before.map(fromCents));
  const values = before.map((cents, place) => cents - general[place]);
  const value = addCents(values);

  const iss = issOf(note, values, issuer);
  const profiles = servicos.map((item) => serviceProfile(context, item));
  const { codes, pis, cofins, isWithheld } = contributionsOf(note, value, profiles[0]);

  // IBS and CBS are calculated on the price without the other taxes.
  const isShown = showsReform(note, issuer);
  const published = isShown ? ratesOn(dayOfNote(note)) : undefined;
  const contributed = share(pis + cofins, values.map(fromCents));
  const untaxed = share(untaxedByReform(note), values.map(fromCents));
  const left = values.map((cents, place) =>
    Math.max(0, cents - iss.amounts[place] - contributed[place] - untaxed[place]),
  );
  const reform = profiles.map((profile) => reformRatesOf(note, profile, published));
  const [states, cities, cbs] = (["state", "city", "cbs"] as const).map((name) =>
    onGroups(
      left,
      reform.map((rates) => rates[name]),
    ),
  );

  const rows = servicos.map((item, place): ServicoItemJson => {
    const taxes: ImpostosServicoJson = {
      valorDeducoes: item.impostos?.valorDeducoes ?? 0,
      baseCalculo: fromCents(iss.bases[place]),
      aliquotaIss: item.impostos?.aliquotaIss ?? 0,
      aliquotaIssAplicada: iss.rates[place],
      valorIss: fromCents(iss.amounts[place]),
      aliquotaIbs: round(reform[place].state + reform[place].city, 4),
      valorIbs: fromCents(states[place] + cities[place]),
      aliquotaCbs: reform[place].cbs,
      valorCbs: fromCents(cbs[place]),
    };
    return { ...item, total: fromCents(gross[place]), descontoRateado: fromCents(general[place]), impostos: taxes };
  });

  const [csll, ir, inss] = [impostos.valorCsll, impostos.valorIr, impostos.valorInss].map(toCents);
  const isOwed = owesIss(note);
  const isIssWithheld = isOwed && (impostos.issReter || tributacaoMunicipal?.issRetidoPeloIntermediario);
  const withheld = (isIssWithheld ? addCents(iss.amounts) : 0) + (isWithheld ? pis + cofins : 0) + csll + ir + inss;
  return {
    ...note,
    servicos: rows,
    subtotal: fromCents(addCents(gross)),
    descontoIncondicional: fromCents(addCents(own) + toCents(note.descontoGeral)),
    total: fromCents(value),
    ibsCbsHabilitado: isShown,
    pisCofins: {
      ...note.pisCofins,
      ...codes,
      baseCalculo: pis + cofins ? fromCents(value) : 0,
      tipoRetencao: withholdingCode(isWithheld, csll > 0),
    },
    impostos: {
      ...impostos,
      issValor: fromCents(addCents(iss.amounts)),
      issBase: isOwed ? fromCents(addCents(iss.bases)) : 0,
      issAliquota: iss.rates[0] ?? 0,
      valorPis: fromCents(pis),
      valorCofins: fromCents(cofins),
      valorIbs: fromCents(addCents(states) + addCents(cities)),
      valorCbs: fromCents(addCents(cbs)),
      valorRetido: fromCents(withheld),
      valorLiquido: fromCents(value - withheld - toCents(note.descontoCondicional)),
    },
  };
}
