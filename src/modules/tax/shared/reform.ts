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

/** IBS and CBS of a fuel that is charged once, in reais for each unit. */
export interface FuelReform {
  ibs: number;
  cbs: number;
}

export const missingFuel = (day: Day): string =>
  `As alíquotas de IBS e CBS por unidade de combustível em ${day.slice(0, 4)} ainda não estão no sistema. Informe-as no item, em "IBS e CBS", ou peça a quem cuida do servidor que as informe em ORBIVA_COMBUSTIVEIS.`;

export const missingFuelIcms = (day: Day): string =>
  `Até que alguém o informe, as notas de ${day.slice(0, 4)} levam o ICMS por litro ou quilo do ano anterior. Peça a quem cuida do servidor que atualize o sistema ou informe os valores em ORBIVA_ICMS_COMBUSTIVEIS.`;

/** The selective tax has no rates of its own here: each kind of goods gets them by a law. */
export const MISSING_SELECTIVE =
  'Um item paga Imposto Seletivo, e a alíquota dele falta. Informe-a no item, em "IBS e CBS".';

/** From this day on, CBS stands in the place of PIS and COFINS. */
export const PIS_COFINS_END: Day = "2027-01-01";
/** From this day on, goods that harm people or nature pay it. */
export const SELECTIVE_START: Day = "2027-01-01";

const taxed = (
  codigo: string,
  descricao: string,
  reducaoIbs = 0,
  reducaoCbs = reducaoIbs,
): ClassificacaoTributariaJson => ({
  codigo,
  descricao,
  exigeTributacao: true,
  reducaoIbs,
  reducaoCbs,
});
const untaxed = (codigo: string, descricao: string): ClassificacaoTributariaJson => ({
  codigo,
  descricao,
  exigeTributacao: false,
  reducaoIbs: 0,
  reducaoCbs: 0,
});

export const FULLY_TAXED = "000001";
export const EXPORT = "410004";
/** Fuels: taxed with this sale, or before it. */
export const FUEL = "620001";
export const FUEL_PAID = "620006";

/** Tax classifications that trade and services meet. The first three digits are the CST. */
export const classifications: readonly ClassificacaoTributariaJson[] = [
  taxed(FULLY_TAXED, "Tributação integral"),
  taxed("200003", "Cesta básica nacional de alimentos (alíquota zero)", 100),
  taxed("200004", "Dispositivos médicos com alíquota zero", 100),
  taxed("200005", "Dispositivos médicos para órgãos públicos e entidades imunes (alíquota zero)", 100),
  taxed("200007", "Dispositivos de acessibilidade com alíquota zero", 100),
  taxed("200008", "Dispositivos de acessibilidade para órgãos públicos e entidades imunes (alíquota zero)", 100),
  taxed("200009", "Medicamentos com alíquota zero", 100),
  taxed("200010", "Medicamentos para órgãos públicos e entidades imunes (alíquota zero)", 100),
  taxed("200013", "Produtos de saúde menstrual (alíquota zero)", 100),
  taxed("200014", "Hortaliças, frutas e ovos (alíquota zero)", 100),
  taxed("200016", "Pesquisa e desenvolvimento por instituição sem fins lucrativos (alíquota zero)", 100),
  taxed("200025", "Serviços de educação do Prouni (redução de 60% no IBS e 100% na CBS)", 60, 100),
  taxed("200026", "Locação de imóveis em zonas reabilitadas (redução de 80%)", 80),
  taxed("200027", "Locação, cessão onerosa e arrendamento de imóveis (redução de 70%)", 70),
  taxed("200028", "Serviços de educação (redução de 60%)", 60),
  taxed("200029", "Serviços de saúde (redução de 60%)", 60),
  taxed("200030", "Dispositivos médicos (redução de 60%)", 60),
  taxed("200031", "Dispositivos de acessibilidade (redução de 60%)", 60),
  taxed("200032", "Medicamentos registrados na Anvisa (redução de 60%)", 60),
  taxed("200033", "Nutrição enteral, parenteral e fórmulas especiais (redução de 60%)", 60),
  taxed("200034", "Outros alimentos para consumo humano (redução de 60%)", 60),
  taxed("200035", "Higiene pessoal e limpeza (redução de 60%)", 60),
  taxed("200036", "Produtos agropecuários in natura (redução de 60%)", 60),
  taxed("200037", "Serviços ambientais em vegetação nativa (redução de 60%)", 60),
  taxed("200038", "Insumos agropecuários (redução de 60%)", 60),
  taxed(
    "200039",
    "Produções artísticas, culturais, de eventos, jornalísticas e audiovisuais nacionais (redução de 60%)",
    60,
  ),
  taxed("200040", "Comunicação institucional para a administração pública (redução de 60%)", 60),
  taxed("200041", "Atividades desportivas (redução de 60%)", 60),
  taxed("200042", "Educação desportiva (redução de 60%)", 60),
  taxed("200043", "Soberania e segurança nacional, para a administração pública (redução de 60%)", 60),
  taxed("200044", "Segurança da informação e cibernética (redução de 60%)", 60),
  taxed("200045", "Reabilitação urbana (redução de 60%)", 60),
  taxed("200046", "Operações com bens imóveis (redução de 50%)", 50),
  taxed("200047", "Bares e restaurantes (redução de 40%)", 40),
  taxed("200048", "Hotelaria, parques de diversão e parques temáticos (redução de 40%)", 40),
  taxed("200051", "Agências de turismo (redução de 40%)", 40),
  taxed("200052", "Serviços de profissões intelectuais (redução de 30%)", 30),
  untaxed("410001", "Bonificação que consta da nota"),
  untaxed("410002", "Transferência entre estabelecimentos da mesma empresa"),
  untaxed("410003", "Doação sem contraprestação"),
  untaxed(EXPORT, "Exportação"),
  untaxed("410005", "Fornecimento pela União, estados e municípios"),
  untaxed("410006", "Fornecimento por entidades religiosas e templos"),
  untaxed(
    "410007",
    "Fornecimento por partidos, sindicatos e instituições de educação e assistência social sem fins lucrativos",
  ),
  untaxed("410008", "Livros, jornais, periódicos e o papel para a sua impressão"),
  untaxed("410009", "Fonogramas e videofonogramas musicais de autores ou intérpretes brasileiros"),
  untaxed("410012", "Fornecimento por condomínio edilício fora do regime regular"),
  untaxed("410999", "Operação não onerosa"),
  untaxed(FUEL, "Combustíveis: tributação monofásica"),
  untaxed(FUEL_PAID, "Combustíveis: tributação monofásica cobrada anteriormente"),
];

export const classificationOf = (codigo: string | undefined): ClassificacaoTributariaJson | undefined =>
  classifications.find((entry) => entry.codigo === codigo);
