/** What holds for notes of services, on both sides. */
import type { NfseJson, ServicoItemJson } from "#schema/nfse/nfse_pb.js";

/** An individual micro-entrepreneur pays one fixed sum, whatever his notes say. */
export const isMei = (nfse?: NfseJson | null): boolean => nfse?.regimeEspecial === "REGIME_ESPECIAL_MEI";

const within = new Set<unknown>([undefined, "", "REGIME_APURACAO_SN_NAO_ESPECIFICADO", "REGIME_APURACAO_SN_COMPLETO"]);

/** The ISS goes with the company's Simples Nacional, so the note charges none. */
export const isIssNoSimples = (nfse?: NfseJson | null): boolean =>
  Boolean(nfse?.optanteSimplesNacional) && !isMei(nfse) && !nfse?.impostos?.issReter && within.has(nfse?.regApTribSn);

export const regimeApuracaoOf = (code?: number): NonNullable<NfseJson["regApTribSn"]> =>
  (({ 2: "REGIME_APURACAO_SN_ISSQN_FORA", 3: "REGIME_APURACAO_SN_TODOS_FORA" }) as const)[code ?? 1] ??
  "REGIME_APURACAO_SN_COMPLETO";

/** While somebody types: total, base and taxes of a service. The server's values take their place. */
export function recompute(item: ServicoItemJson): void {
  const number = (value?: unknown) => Number(value ?? 0);
  item.total = number(item.quantidade) * number(item.valorUnitario);
  const taxes = item.impostos;
  if (!taxes) return;
  const base =
    number(item.total) -
    number(item.descontoIncondicional) -
    number(item.descontoRateado) -
    number(taxes.valorDeducoes);
  taxes.baseCalculo = base;
  taxes.valorIss = (base * number(taxes.aliquotaIss)) / 100;
  taxes.valorCbs = (base * number(taxes.aliquotaCbs)) / 100;
  taxes.valorIbs = (base * number(taxes.aliquotaIbs)) / 100;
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
