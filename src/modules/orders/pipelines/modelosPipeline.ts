/** Pipelines to start from, by line of business. Stages with a code are those into which the system moves documents. */
import type { PipelineModel } from "@/modules/orders/AcompanhamentoService";

export const segmentos = [
  { key: "todos", label: "Todos" },
  { key: "distribuicao", label: "Distribuição" },
  { key: "varejo", label: "Varejo" },
  { key: "industria", label: "Indústria" },
  { key: "servicos", label: "Ordem de serviço" },
];

/**
 * Names and values are matched by position alone: the third name, CYAN, takes the third value,
 * "#0891b2". A colour added or removed in one list needs the same change at the same place in the
 * other, or the colours after it shift to the wrong names.
 */
const [GREY, BLUE, CYAN, VIOLET, YELLOW, ORANGE, GREEN, RED] = [
  "#64748b",
  "#2563eb",
  "#0891b2",
  "#7c3aed",
  "#eab308",
  "#ea580c",
  "#16a34a",
  "#dc2626",
];
/**
 * One object shared by several models. It closes every ORDER and SERVICE_ORDER model below, while
 * the QUOTE models end in an approved and a refused stage instead. Since it is shared, changing it
 * in place for one pipeline would change the others too; copy it first.
 */
const delivered = { name: "Entregue", color: GREEN, code: "ENTREGUE" };
/**
 * Shared in the same way. Where it is used it stands right before delivered; models without
 * transport, such as collection at the counter, leave it out.
 */
const onTheWay = { name: "Em rota", color: ORANGE, code: "EM_ROTA" };

/**
 * The order of etapas is the path a document takes, so moving a stage changes the pipeline. Names
 * are free text and differ between models, while the code stays the same: "Aprovado" and
 * "Aprovada" both carry APROVADO, and "Controle de qualidade" carries PRODUZIDO. A stage may
 * therefore be renamed freely, but its code must stay with it. Stages without a code are steps of
 * the business alone. The tipo says which kind of document a model suits, independently of
 * segmento: "varejo" has models for orders and for quotes.
 */
export const modelosPipeline: PipelineModel[] = [
  {
    nome: "Distribuidora com entrega própria",
    segmento: "distribuicao",
    tipo: "ORDER",
    descricao: "Do pedido do representante até a entrega no cliente, com crédito conferido antes da separação.",
    etapas: [
      { name: "Novo", color: GREY },
      { name: "Análise de crédito", color: YELLOW },
      { name: "Em separação", color: BLUE },
      { name: "Conferido", color: VIOLET },
      onTheWay,
      delivered,
    ],
  },
  {
    nome: "Atacado com transportadora",
    segmento: "distribuicao",
    tipo: "ORDER",
    descricao: "Para cargas que saem por transportadora: a coleta é agendada depois da nota.",
    etapas: [
      { name: "Novo", color: GREY },
      { name: "Em separação", color: BLUE },
      { name: "Faturado", color: CYAN },
      { name: "Aguardando coleta", color: YELLOW },
      onTheWay,
      delivered,
    ],
  },
  {
    nome: "Loja com retirada no balcão",
    segmento: "varejo",
    tipo: "ORDER",
    descricao: "O cliente encomenda, a loja separa e avisa quando pode buscar.",
    etapas: [
      { name: "Encomendado", color: GREY },
      { name: "Em separação", color: BLUE },
      { name: "Pronto para retirar", color: VIOLET },
      delivered,
    ],
  },
  {
    nome: "Loja virtual",
    segmento: "varejo",
    tipo: "ORDER",
    descricao: "Pedidos do site: do pagamento à entrega em casa.",
    etapas: [
      { name: "Aguardando pagamento", color: YELLOW },
      { name: "Pago", color: CYAN },
      { name: "Embalado", color: BLUE },
      onTheWay,
      delivered,
    ],
  },
  {
    nome: "Orçamento de loja",
    segmento: "varejo",
    tipo: "QUOTE",
    descricao: "Poucos passos entre o pedido de preço e a resposta do cliente.",
    etapas: [
      { name: "Em elaboração", color: GREY },
      { name: "Enviado", color: BLUE },
      { name: "Aprovado", color: GREEN, code: "APROVADO" },
      { name: "Recusado", color: RED, code: "RECUSADO" },
    ],
  },
  {
    nome: "Fabricação sob encomenda",
    segmento: "industria",
    tipo: "ORDER",
    descricao: "Cada pedido é produzido: projeto, produção, qualidade e entrega.",
    etapas: [
      { name: "Novo", color: GREY },
      { name: "Projeto aprovado", color: CYAN },
      { name: "Em produção", color: BLUE, code: "EM_PRODUCAO" },
      { name: "Controle de qualidade", color: VIOLET, code: "PRODUZIDO" },
      onTheWay,
      delivered,
    ],
  },
  {
    nome: "Proposta industrial",
    segmento: "industria",
    tipo: "QUOTE",
    descricao: "Propostas que passam por engenharia e custos antes de chegar ao cliente.",
    etapas: [
      { name: "Levantamento", color: GREY },
      { name: "Engenharia", color: CYAN },
      { name: "Custos", color: YELLOW },
      { name: "Enviada", color: BLUE },
      { name: "Aprovada", color: GREEN, code: "APROVADO" },
      { name: "Recusada", color: RED, code: "RECUSADO" },
    ],
  },
  {
    nome: "Assistência técnica",
    segmento: "servicos",
    tipo: "SERVICE_ORDER",
    descricao: "O aparelho entra, recebe diagnóstico e só é consertado depois do aceite do cliente.",
    etapas: [
      { name: "Recebido", color: GREY },
      { name: "Em diagnóstico", color: CYAN },
      { name: "Aguardando aprovação", color: YELLOW },
      { name: "Aguardando peça", color: ORANGE },
      { name: "Em conserto", color: BLUE },
      { name: "Pronto para retirar", color: VIOLET },
      delivered,
    ],
  },
  {
    nome: "Oficina de veículos",
    segmento: "servicos",
    tipo: "SERVICE_ORDER",
    descricao: "Da chegada do veículo à entrega das chaves, com teste depois do serviço.",
    etapas: [
      { name: "Na fila", color: GREY },
      { name: "Orçamento", color: YELLOW },
      { name: "Em serviço", color: BLUE },
      { name: "Teste", color: CYAN },
      { name: "Lavagem", color: VIOLET },
      delivered,
    ],
  },
  {
    nome: "Serviço no local do cliente",
    segmento: "servicos",
    tipo: "SERVICE_ORDER",
    descricao: "Para equipes que saem a campo com visita marcada.",
    etapas: [
      { name: "Solicitado", color: GREY },
      { name: "Visita agendada", color: CYAN },
      { name: "Em atendimento", color: BLUE },
      delivered,
    ],
  },
];
