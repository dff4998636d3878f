/** Sample tax profiles with which a shop can issue notes at once. Their ids are fixed, so that other samples can refer to them. */
import type { TributacaoJson } from "#schema/tributacao/tributacao_pb.js";

export const profileIds = {
  taxed: "7a0000000000000000000001",
  withheld: "7a0000000000000000000002",
  substitute: "7a0000000000000000000003",
  basicFood: "7a0000000000000000000004",
  fuel: "7a0000000000000000000005",
  simples: "7a0000000000000000000006",
  services: "7a0000000000000000000007",
};

interface Codes {
  normal: string;
  simples: string;
  pisCofins?: string;
}

function profile(
  nome: string,
  cfopSaida: string,
  { normal, simples, pisCofins = "01" }: Codes,
  more: TributacaoJson = {},
): TributacaoJson {
  const isCharged = pisCofins === "01";
  return {
    nome,
    cfopSaida,
    classificacaoTributaria: "000001",
    icmsPorRegime: { NORMAL: { cst: normal }, SIMPLES: { cst: simples }, INDIVIDUAL: { cst: simples } },
    pisCofinsPorRegime: {
      NORMAL: { cst: pisCofins, pisAliquota: isCharged ? 1.65 : 0, cofinsAliquota: isCharged ? 7.6 : 0 },
      SIMPLES: { cst: "49" },
      INDIVIDUAL: { cst: "49" },
    },
    ...more,
  };
}

export const sampleProfiles: Record<keyof typeof profileIds, TributacaoJson> = {
  taxed: profile("Mercadoria tributada", "5102", { normal: "00", simples: "102" }),
  withheld: profile(
    "Substituição tributária, imposto já retido",
    "5405",
    { normal: "60", simples: "500" },
    {
      informacoesComplementares: "ICMS recolhido anteriormente por substituição tributária.",
    },
  ),
  substitute: profile(
    "Substituição tributária, retida na venda",
    "5403",
    { normal: "10", simples: "202" },
    { icmsStMargemValorAdicional: 40 },
  ),
  basicFood: profile(
    "Alimento da cesta básica",
    "5102",
    { normal: "20", simples: "102", pisCofins: "06" },
    {
      classificacaoTributaria: "200003",
      icmsPorUf: { MG: { aliquota: 18, reducaoBase: 61.11 } },
      informacoesComplementares: "Base de cálculo do ICMS reduzida: alimento da cesta básica.",
    },
  ),
  fuel: profile(
    "Combustível, ICMS monofásico já cobrado",
    "5656",
    { normal: "61", simples: "61", pisCofins: "04" },
    { classificacaoTributaria: "620006" },
  ),
  services: profile(
    "Serviços",
    "5933",
    { normal: "41", simples: "400" },
    {
      pisCofinsPorRegime: {
        NORMAL: { cst: "01", pisAliquota: 0.65, cofinsAliquota: 3 },
        SIMPLES: { cst: "49" },
        INDIVIDUAL: { cst: "49" },
      },
    },
  ),
  simples: profile("Simples Nacional, com direito a crédito", "5102", { normal: "00", simples: "101" }),
};
