/** What is edited in a taxation profile, and what it shows on a day. */
import type { ListClassificacaoTributariaResponseJson, TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import type { Day } from "../../../core/money/dueDates.ts";
import { icmsCodeOf, type Regime } from "./itemTaxes.ts";
import { classificationOf, classifications, FULLY_TAXED, reformRates } from "./reform.ts";

export const profileFields = {
  [OF]: "tributacao.Tributacao",
  nome: { caption: "Nome" },
  cfopSaida: { caption: "CFOP Saída dentro estado" },
  informacoesComplementares: { caption: "Informações complementares" },
  classificacaoTributaria: { caption: "Classificação tributária" },
  icmsAliquota: { caption: "ICMS no estado", type: "%" },
  ipiAliquota: { caption: "IPI", type: "%" },
  icmsStMargemValorAdicional: { caption: "MVA da substituição tributária", type: "%" },
  icmsStReducaoBase: { caption: "Redução da base da substituição", type: "%" },
  ibsAliquotaUf: { caption: "IBS do estado", type: "%" },
  ibsAliquotaMunicipio: { caption: "IBS do município", type: "%" },
  cbsAliquota: { caption: "CBS", type: "%" },
  ibsReducaoAliquotaPercentual: { caption: "Redução do IBS", type: "%" },
  cbsReducaoAliquotaPercentual: { caption: "Redução da CBS", type: "%" },
  icmsPorUf: { caption: "ICMS por estado" },
  icmsPorRegime: { caption: "ICMS por regime" },
  pisCofinsPorRegime: { caption: "PIS e COFINS por regime" },
} satisfies Fields<TributacaoJson>;

export const regimes: { value: Regime; text: string }[] = [
  { value: "NORMAL", text: "Regime normal" },
  { value: "SIMPLES", text: "Simples Nacional" },
  { value: "INDIVIDUAL", text: "MEI" },
];

const usualPisCofins: Record<Regime, string> = { NORMAL: "01", SIMPLES: "49", INDIVIDUAL: "49" };

/** The profile with an entry for every regime: what is typed for one without would be lost. */
export function withRegimes(profile: TributacaoJson): TributacaoJson {
  const icmsPorRegime = { ...profile.icmsPorRegime };
  const pisCofinsPorRegime = { ...profile.pisCofinsPorRegime };
  for (const { value } of regimes) {
    icmsPorRegime[value] = { ...icmsPorRegime[value], cst: icmsCodeOf(profile, value) };
    pisCofinsPorRegime[value] ??= { cst: usualPisCofins[value], pisAliquota: 0, cofinsAliquota: 0 };
  }
  return { ...profile, icmsPorRegime, pisCofinsPorRegime };
}

export const newProfile = (): TributacaoJson =>
  withRegimes({
    nome: "",
    cfopSaida: "5102",
    informacoesComplementares: "",
    classificacaoTributaria: FULLY_TAXED,
    icmsPorUf: {},
  });

/** The classifications with the rates of a day. */
export function classificationsOn(day: Day, rates = reformRates(day)): ListClassificacaoTributariaResponseJson {
  const { ibsUf = 0, ibsMunicipio = 0, cbs = 0 } = rates ?? {};
  return {
    classificacoes: [...classifications],
    ibsAliquotaUf: ibsUf,
    ibsAliquotaMunicipio: ibsMunicipio,
    cbsAliquota: cbs,
  };
}

/** Takes rates and reductions from the last list of classifications; one that is not taxed, or not in it, has none. */
export function chooseClassification(
  profile: TributacaoJson,
  codigo: string,
  known: ListClassificacaoTributariaResponseJson,
): void {
  const found = known.classificacoes?.find((entry) => entry.codigo === codigo);
  const taxed = found?.exigeTributacao ? found : undefined;
  Object.assign(profile, {
    classificacaoTributaria: codigo,
    ibsAliquotaUf: taxed ? (known.ibsAliquotaUf ?? 0) : 0,
    ibsAliquotaMunicipio: taxed ? (known.ibsAliquotaMunicipio ?? 0) : 0,
    cbsAliquota: taxed ? (known.cbsAliquota ?? 0) : 0,
    ibsReducaoAliquotaPercentual: taxed?.reducaoIbs ?? 0,
    cbsReducaoAliquotaPercentual: taxed?.reducaoCbs ?? 0,
  });
}

/** The profile with the rates of a day: those that it was stored with may be last year's. */
export function withRatesOf(profile: TributacaoJson, day: Day, rates = reformRates(day)): TributacaoJson {
  const codigo = profile.classificacaoTributaria;
  if (!codigo || !classificationOf(codigo)) return profile;
  const shown = { ...profile };
  chooseClassification(shown, codigo, classificationsOn(day, rates));
  return shown;
}

export interface RegimeRow {
  icmsCst?: string;
  pisCofinsCst?: string;
  pisAliquota?: number;
  cofinsAliquota?: number;
}

/** Takes over what was typed for a regime: only the values that are there. */
export function editRegime(profile: TributacaoJson, regime?: string, row?: RegimeRow): void {
  if (!regime || !row) return;
  const icms = profile.icmsPorRegime?.[regime];
  if ("icmsCst" in row && icms) icms.cst = row.icmsCst;
  const entry = ((profile.pisCofinsPorRegime ??= {})[regime] ??= {});
  if ("pisCofinsCst" in row) entry.cst = row.pisCofinsCst;
  if ("pisAliquota" in row) entry.pisAliquota = row.pisAliquota;
  if ("cofinsAliquota" in row) entry.cofinsAliquota = row.cofinsAliquota;
}

export interface StateRow {
  aliquota?: number;
  cst?: string;
  reducaoBase?: number;
  stAliquota?: number;
  fcpAliquota?: number;
}

/** Fills the values that are there into several states; an entry that says nothing goes. */
export function editStates(profile: TributacaoJson, ufs: readonly string[], row: StateRow): void {
  const states = { ...profile.icmsPorUf };
  for (const uf of ufs) {
    const entry = { ...states[uf], ...row };
    if (Object.values(entry).some(Boolean)) states[uf] = entry;
    else delete states[uf];
  }
  profile.icmsPorUf = states;
}
