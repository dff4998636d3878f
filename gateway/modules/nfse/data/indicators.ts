/** Indicators of operations that the listed services need; the whole table comes from its published file. */
import type { IndOperacaoJson } from "#schema/nfseindoperacao/nfseindoperacao_pb.js";

export const REMAINING_SERVICES = "100301";

const rows: [codigoIndop: string, descricao: string, localFornecimento: string][] = [
  ["020101", "Operações com bem imóvel e serviços sobre ele", "Onde o imóvel está"],
  ["030101", "Serviço prestado fisicamente sobre a pessoa física, ou fruído por ela no local", "Onde o serviço é prestado"],
  ["040101", "Planejamento, organização e administração de feiras, congressos, exposições e outros eventos", "Onde o evento acontece"],
  ["050101", "Serviço prestado fisicamente sobre bem móvel material", "Onde o serviço é prestado"],
  [REMAINING_SERVICES, "Demais serviços", "Domicílio principal do adquirente"],
];

export const indicators: IndOperacaoJson[] = rows.map(([codigoIndop, descricao, localFornecimento]) => ({ codigoIndop, descricao, localFornecimento }));
