/** What keeps a document out of a merge, and how the panel speaks of each kind. Client and gateway use the same rules. */
import type { PedidoJson, PedidoVinculadoJson } from "#schema/pedido/pedido_pb.js";
import { documentType } from "./documentTypes.ts";

export function mergeWords(tipo?: string) {
  const { nome, plural, artigo } = documentType(tipo);
  return {
    titulo: `Mesclar ${plural.toLowerCase()}`,
    Singular: nome,
    plural: plural.toLowerCase(),
    Plural: plural,
    a: artigo,
  };
}

/** The documents of which a merged one was made, and which are open again when it ends; a merged contract goes on in their place. */
export const mergedParts = ({
  tipo = "ped",
  events = [],
  pedidosVinculados = [],
}: PedidoJson): PedidoVinculadoJson[] =>
  tipo !== "TIPO_CONTRACT" && events.some(({ type }) => type === "PEDIDO_EVENT_TYPE_MERGED")
    ? pedidosVinculados.filter((link) => (link.tipo || "ped") === tipo)
    : [];

/** Ids of payments that a merged document has from its parts: when it is cancelled, they go back there, and not to the customer. */
export const broughtPayments = ({ tipo, pedidosVinculados = [] }: PedidoJson): Set<string | undefined> =>
  new Set(tipo === "TIPO_CONTRACT" ? [] : pedidosVinculados.flatMap(({ pagamentoIds = [] }) => pagamentoIds));

type Candidate = Pick<PedidoJson, "tipo" | "situacao" | "mesclagemId" | "pedidosVinculados" | "pessoa" | "contract">;

/** Why the document cannot be merged with those of this customer; empty when it can. */
export function mergeProblem(
  { tipo, situacao, mesclagemId, pedidosVinculados, pessoa, contract }: Candidate,
  customerId?: string | null,
): string {
  const { Singular, plural, Plural, a } = mergeWords(tipo);
  if (tipo === "TIPO_RENT_CAR") return "Locações não podem ser mescladas: cada uma é de um carro e de um período.";
  if (situacao !== "PENDENTE") return `Só é possível selecionar ${plural} com situação PENDENTE.`;
  if (mesclagemId || pedidosVinculados?.length)
    return `${Plural} já usad${a}s em mesclagem não podem ser adicionad${a}s.`;
  if (tipo === "TIPO_CONTRACT") {
    // The merged contract goes on in place of all: a cycle that has a successor would be charged beside it.
    if (contract?.recurrenceCreatedId)
      return "Este ciclo já foi renovado. Mescle o ciclo mais recente de cada contrato.";
    if (contract?.status && contract.status !== "CONTRACT_STATUS_ACTIVE")
      return "Só contratos ativos podem ser mesclados.";
  }
  if (customerId && pessoa?.id && pessoa.id !== customerId)
    return `${Singular} a ser adicionad${a} deve pertencer ao mesmo cliente d${a}s demais.`;
  return "";
}
