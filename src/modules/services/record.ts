/** A service as the form holds it: every member that a field binds to is there. */
import type { ComposicaoItemJson, EcommerceJson, ServicoJson, TributacaoJson } from "#schema/servico/servico_pb.js";

/** Empty fields hold null, which the schema's types know as missing. */
const empty = <T>(members: Record<string, unknown>) => members as unknown as T;

/**
 * Built anew on each call, so two records cannot come to share one object.
 */
const newTributacao = () =>
  empty<TributacaoJson>({
    tributacaoId: null,
    tributacaoNome: null,
    codigoServicoId: null,
    codigoServicoCodigo: null,
    codigoServicoNome: null,
    cnaeCodigo: null,
    codigoNbs: null,
  });

/**
 * Its keys double as the list of what `readEcommerce` keeps: a member that is missing here is lost
 * when a record is read.
 */
export const newEcommerce = () =>
  empty<EcommerceJson>({
    slug: null,
    availableOnline: false,
    featured: false,
    shortDescription: null,
    fullDescription: null,
    metaTitle: null,
    metaDescription: null,
    videoUrl: null,
    displayOrder: 0,
    promotionalPrice: null,
    primaryMedia: null,
    media: [],
  });

export const newServico = () =>
  empty<ServicoJson>({
    id: null,
    createdAt: null,
    updatedAt: null,
    nome: null,
    codigo: null,
    situacao: "ATIVO",
    un: null,
    valorUnitario: null,
    diasValidade: null,
    recompraDias: null,
    linkPagamento: null,
    descricaoPagamento: null,
    composto: false,
    composicao: [],
    categoriaId: null,
    categoriaNome: null,
    especialidadeId: null,
    especialidadeNome: null,
    tributacao: newTributacao(),
    ecommerce: newEcommerce(),
  });

/** Some servers write these two in snake case. */
type SentItem = ComposicaoItemJson & { item_id?: string; valor_unitario?: number };

/**
 * The snake case spelling wins where it is present, and the camel case one steps in when it is
 * undefined. Naming the members also drops whatever else the server sent with the item.
 */
const readItem = ({
  id,
  itemId,
  item_id = itemId,
  tipo,
  nome,
  codigo,
  un,
  quantidade,
  valorUnitario,
  valor_unitario = valorUnitario,
  total,
}: SentItem): ComposicaoItemJson => ({
  id,
  itemId: item_id,
  tipo,
  nome,
  codigo,
  un,
  quantidade,
  valorUnitario: valor_unitario,
  total,
});

function readEcommerce(sent: EcommerceJson | null | undefined): EcommerceJson {
  // With `||`, an empty text, 0 or false gives way to the standard too: a promotional price of 0
  // becomes null.
  const filled = Object.entries(newEcommerce()).map(([member, standard]) => [
    member,
    sent?.[member as keyof EcommerceJson] || standard,
  ]);
  // Media is checked apart, because a truthy value that is no list, such as "x", would have passed
  // the step above.
  return { ...(Object.fromEntries(filled) as EcommerceJson), media: Array.isArray(sent?.media) ? sent.media : [] };
}

/** Completes a received record in place. */
export function completeServico(record: ServicoJson): void {
  // Assigning into the same object lets whoever already holds the record see the completed
  // members. `situacao` uses `||`, so an empty text becomes "ATIVO" as well, while `composto`
  // gives way for null and undefined alone.
  Object.assign(record, {
    cnaes: record.cnaes ?? [],
    composto: record.composto ?? false,
    situacao: record.situacao || "ATIVO",
    composicao: (record.composicao ?? []).map(readItem),
    tributacao: { ...newTributacao(), ...record.tributacao },
    ecommerce: readEcommerce(record.ecommerce),
    module: record.module ?? { slug: null },
  });
}
