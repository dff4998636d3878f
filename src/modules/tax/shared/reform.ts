/** IBS and CBS: what they are on a day, and how the law classes what is sold. */
import type { ClassificacaoTributariaJson } from "#schema/tributacao/tributacao_pb.js";
import type { Day } from "../../../core/money/dueDates.ts";

export interface ReformRates {
  ibsUf: number;
  ibsMunicipio: number;
  /** Missing while the year's rate has not been published here. */
  cbs?: number;
}

/** Standard rates from a day on, newest first. Each year's rates are published before it begins. */
const published: (ReformRates & { from: Day })[] = [
  { from: "2027-01-01", ibsUf: 0.05, ibsMunicipio: 0.05 },
  { from: "2026-01-01", ibsUf: 0.1, ibsMunicipio: 0, cbs: 0.9 },
];

/** Nothing before 2026. */
export const reformRates = (day: Day): ReformRates | undefined => published.find(({ from }) => day >= from);

/** What companies that must show the CBS read while nobody knows its rate. */
export const missingCbs = (day: Day): string =>
  `A alíquota da CBS em ${day.slice(0, 4)} ainda não está no sistema. Peça a quem cuida do servidor que atualize o sistema ou informe a alíquota em ORBIVA_CBS.`;

/** From this day on, CBS stands in the place of PIS and COFINS. */
export const PIS_COFINS_END: Day = "2027-01-01";

const taxed = (codigo: string, descricao: string, reduction = 0): ClassificacaoTributariaJson => ({
  codigo, descricao, exigeTributacao: true, reducaoIbs: reduction, reducaoCbs: reduction,
});
const untaxed = (codigo: string, descricao: string): ClassificacaoTributariaJson => ({ codigo, descricao, exigeTributacao: false, reducaoIbs: 0, reducaoCbs: 0 });

export const FULLY_TAXED = "000001";
export const EXPORT = "410004";

/** Those that trade and services meet. The first three digits are the CST. */
export const classifications: readonly ClassificacaoTributariaJson[] = [
  taxed(FULLY_TAXED, "Tributação integral"),
  taxed("200003", "Cesta básica nacional de alimentos (alíquota zero)", 100),
  taxed("200009", "Medicamentos com alíquota zero", 100),
  taxed("200013", "Produtos de saúde menstrual (alíquota zero)", 100),
  taxed("200014", "Hortaliças, frutas e ovos (alíquota zero)", 100),
  taxed("200028", "Serviços de educação (redução de 60%)", 60),
  taxed("200029", "Serviços de saúde (redução de 60%)", 60),
  taxed("200030", "Dispositivos médicos (redução de 60%)", 60),
  taxed("200031", "Dispositivos de acessibilidade (redução de 60%)", 60),
  taxed("200032", "Medicamentos registrados na Anvisa (redução de 60%)", 60),
  taxed("200034", "Outros alimentos para consumo humano (redução de 60%)", 60),
  taxed("200035", "Higiene pessoal e limpeza (redução de 60%)", 60),
  taxed("200036", "Produtos agropecuários in natura (redução de 60%)", 60),
  taxed("200038", "Insumos agropecuários (redução de 60%)", 60),
  taxed("200052", "Serviços de profissões intelectuais (redução de 30%)", 30),
  untaxed("410001", "Bonificação que consta da nota"),
  untaxed("410002", "Transferência entre estabelecimentos da mesma empresa"),
  untaxed("410003", "Doação sem contraprestação"),
  untaxed(EXPORT, "Exportação"),
  untaxed("410999", "Operação não onerosa"),
  untaxed("620001", "Combustíveis: tributação monofásica"),
  untaxed("620006", "Combustíveis: tributação monofásica cobrada anteriormente"),
];

export const classificationOf = (codigo: string | undefined): ClassificacaoTributariaJson | undefined =>
  classifications.find((entry) => entry.codigo === codigo);
