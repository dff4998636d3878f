/** The default pipelines of a company. The system moves documents into stages that have a code. */
import type { AcompanhamentoJson, StageJson } from "#schema/acompanhamento/acompanhamento_pb.js";

/**
 * Builds the starting pipelines for orders, service orders and quotes as constant data, created
 * once when the module loads and shared by its importers. `readonly` covers only the outer array,
 * so changing a stage in place would change it for them all. Each stage comes from `stage`, which
 * makes it active and leaves its code empty unless one is given: "ped-novo" gets "", "ped-rota"
 * gets "EM_ROTA". `more` is spread last and so overrides the other members. "ENTREGUE" stands in
 * two pipelines, so a code finds one stage only within its own pipeline.
 */
const stage = (id: string, name: string, color: string, code = "", more: StageJson = {}): StageJson => ({
  id,
  name,
  color,
  code,
  active: true,
  ...more,
});

/** Fixed ids, so that documents keep their stage when a company restores the defaults. */
export const defaultPipelines: readonly AcompanhamentoJson[] = [
  {
    id: "pipeline-pedidos",
    name: "Pedidos",
    type: "ORDER",
    active: true,
    etapas: [
      stage("ped-novo", "Novo", "#64748b"),
      stage("ped-separacao", "Em separação", "#2563eb"),
      stage("ped-pronto", "Pronto para entrega", "#7c3aed"),
      stage("ped-rota", "Em rota", "#ea580c", "EM_ROTA"),
      stage("ped-entregue", "Entregue", "#16a34a", "ENTREGUE"),
    ],
  },
  {
    id: "pipeline-os",
    name: "Ordens de serviço",
    type: "SERVICE_ORDER",
    active: true,
    etapas: [
      stage("os-recebido", "Recebido", "#64748b"),
      stage("os-diagnostico", "Em diagnóstico", "#0891b2"),
      stage("os-aprovacao", "Aguardando aprovação", "#eab308"),
      stage("os-execucao", "Em execução", "#2563eb"),
      stage("os-pronto", "Pronto para retirada", "#7c3aed"),
      stage("os-entregue", "Entregue", "#16a34a", "ENTREGUE"),
    ],
  },
  {
    id: "pipeline-orcamentos",
    name: "Orçamentos",
    type: "QUOTE",
    active: true,
    etapas: [
      stage("orc-elaboracao", "Em elaboração", "#64748b"),
      stage("orc-enviado", "Enviado", "#2563eb"),
      stage("orc-negociacao", "Em negociação", "#eab308"),
      stage("orc-aprovado", "Aprovado", "#16a34a", "APROVADO"),
      stage("orc-recusado", "Recusado", "#dc2626", "RECUSADO"),
    ],
  },
];
