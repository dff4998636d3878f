/** What holds for notes of services, on both sides. */
import type { NfseJson, ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import { dayOf, today } from "../../../core/money/days.ts";
import { addDays } from "../../../core/money/dueDates.ts";
import { fromCents, lineTotal, percentOf, toCents } from "../../../core/money/money.ts";

/** An individual micro-entrepreneur pays one fixed sum, whatever his notes say. */
export const isMei = (nfse?: NfseJson | null): boolean => nfse?.regimeEspecial === "REGIME_ESPECIAL_MEI";

const within = new Set<unknown>([undefined, "", "REGIME_APURACAO_SN_NAO_ESPECIFICADO", "REGIME_APURACAO_SN_COMPLETO"]);

/** The company's tax regime, as the note says it: "SIMPLES", "NORMAL" or "INDIVIDUAL". */
export const regimeOnNote = (nfse: NfseJson): string =>
  isMei(nfse) ? "INDIVIDUAL" : nfse.optanteSimplesNacional ? "SIMPLES" : "NORMAL";

/** The ISS goes with the company's Simples Nacional, so the note charges none. */
export const isIssNoSimples = (nfse?: NfseJson | null): boolean =>
  Boolean(nfse?.optanteSimplesNacional) && !isMei(nfse) && !nfse?.impostos?.issReter && within.has(nfse?.regApTribSn);

export const regimeApuracaoOf = (code?: number): NonNullable<NfseJson["regApTribSn"]> =>
  (({ 2: "REGIME_APURACAO_SN_ISSQN_FORA", 3: "REGIME_APURACAO_SN_TODOS_FORA" }) as const)[code ?? 1] ??
  "REGIME_APURACAO_SN_COMPLETO";

const free = new Set(["NATUREZA_OPERACAO_ISENCAO", "NATUREZA_OPERACAO_IMUNE"]);

/** The last item of the national list: such as rents, which are no service to the ISS. */
export const isOutsideIss = ({ servicos }: Pick<NfseJson, "servicos">): boolean =>
  /^990[1-4]/.test(servicos?.[0]?.codigoTributacaoNacional ?? "");

/** Whether the note charges ISS at all. */
export const owesIss = (note: NfseJson): boolean =>
  !isOutsideIss(note) &&
  !isMei(note) &&
  !isIssNoSimples(note) &&
  !free.has(note.naturezaOperacao ?? "") &&
  !note.localPrestacao?.exterior;

/** Whether a draft was begun over a week ago, in another month, and still bears that day: its work may well have been done since. */
export function isLeftFromBefore({
  situacao,
  dataCompetencia,
  fields,
}: Pick<NfseJson, "dataCompetencia" | "fields"> & { situacao?: string }): boolean {
  if (situacao !== "SITUACAO_DIGITADA" || !dataCompetencia || !fields?.createdAt) return false;
  const day = dayOf(dataCompetencia);
  return day === dayOf(fields.createdAt) && day.slice(0, 7) < today().slice(0, 7) && day < addDays(today(), -7);
}

/** The rate that counts for a service: the typed one, else the company's usual one. */
export const issRate = (note: NfseJson, { impostos }: ServicoItemJson, usual?: number | string): number =>
  owesIss(note) ? Number(impostos?.aliquotaIss || usual || 0) : 0;

/** While somebody types: total, base and taxes of a service, to the cent. The server's values take their place. */
export function recompute(item: ServicoItemJson, rate = Number(item.impostos?.aliquotaIss ?? 0)): void {
  const total = lineTotal(item.valorUnitario, item.quantidade);
  item.total = fromCents(total);
  const taxes = item.impostos;
  if (!taxes) return;
  const base =
    total - toCents(item.descontoIncondicional) - toCents(item.descontoRateado) - toCents(taxes.valorDeducoes);
  taxes.baseCalculo = fromCents(base);
  taxes.valorIss = fromCents(percentOf(base, rate));
  taxes.valorCbs = fromCents(percentOf(base, taxes.aliquotaCbs));
  taxes.valorIbs = fromCents(percentOf(base, taxes.aliquotaIbs));
}

/** PIS, COFINS and CSLL that the customer withholds, as the layout says it. */
const withholdings: Record<string, { pisCofins: boolean; csll: boolean }> = {
  "0": { pisCofins: false, csll: false },
  "3": { pisCofins: true, csll: true },
  "4": { pisCofins: true, csll: false },
  "8": { pisCofins: false, csll: true },
};
export const withholdsPisCofins = (code = "0"): boolean => Boolean(withholdings[code]?.pisCofins);
export const withholdingCode = (pisCofins: boolean, csll: boolean): string =>
  Object.keys(withholdings).find(
    (code) => withholdings[code]!.pisCofins === pisCofins && withholdings[code]!.csll === csll,
  )!;
