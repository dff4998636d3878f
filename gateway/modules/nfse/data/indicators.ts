/** Indicators of operations: the place of a service for IBS and CBS (LC 214/2025, article 11). */
import type { IndOperacaoJson } from "#schema/nfseindoperacao/nfseindoperacao_pb.js";

export const REMAINING_SERVICES = "100301";
export const PROPERTY = "020101";

const BUYER = "Domicílio principal do adquirente";
const RECEIVER = "Domicílio principal do destinatário";
const ABROAD = "Domicílio do destinatário, quando o adquirente está no exterior";
/** The four possible places of services on people and things, in this order. */
const places = [
  "Estabelecimento do fornecedor",
  "Endereço do adquirente",
  "Endereço do destinatário",
  "Outro endereço",
];
const atPlaces = (code: string, descricao: string): Row[] =>
  places.map((place, index) => [`${code}${index + 1}`, descricao, place]);

type Row = [codigoIndop: string, descricao: string, localFornecimento: string];

const rows: Row[] = [
  [PROPERTY, "Operação com bem imóvel, ou com bem imaterial ou direito relacionado a ele", "Onde o imóvel está"],
  ["020201", "Serviço prestado fisicamente sobre bem imóvel", "Onde o imóvel está"],
  ["020301", "Administração e intermediação de bem imóvel", "Onde o imóvel está"],
  ...atPlaces("03010", "Serviço prestado fisicamente sobre a pessoa, ou fruído por ela no local"),
  [
    "040101",
    "Planejamento, organização e administração de feiras, exposições, congressos, espetáculos e congêneres",
    "Onde o evento acontece",
  ],
  ...atPlaces("05010", "Serviço prestado fisicamente sobre bem móvel material"),
  ["050201", "Serviços portuários", "Onde o serviço é prestado"],
  ["060101", "Transporte de passageiros", "Onde o transporte começa"],
  ["070101", "Transporte de carga", "Endereço da entrega"],
  ["070102", "Transporte de carga", "Local da retirada"],
  ["080101", "Exploração de via", "Cada território, na proporção da extensão da via"],
  ["100101", "Cessão de espaço para publicidade, onerosa", BUYER],
  ["100102", "Cessão de espaço para publicidade, onerosa", ABROAD],
  ["100201", "Cessão de espaço para publicidade, não onerosa", RECEIVER],
  [REMAINING_SERVICES, "Demais serviços, em operações onerosas", BUYER],
  ["100302", "Demais serviços, em operações onerosas", ABROAD],
  ["100401", "Demais serviços, em operações não onerosas", RECEIVER],
  ["100501", "Demais bens móveis imateriais e direitos, em operações onerosas", BUYER],
  ["100502", "Demais bens móveis imateriais e direitos, em operações onerosas", ABROAD],
  ["100601", "Demais bens móveis imateriais e direitos, em operações não onerosas", RECEIVER],
];

export const indicators: IndOperacaoJson[] = rows.map(([codigoIndop, descricao, localFornecimento]) => ({
  codigoIndop,
  descricao,
  localFornecimento,
}));
