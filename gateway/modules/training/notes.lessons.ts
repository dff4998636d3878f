/*
 * Lessons on issuing product and service notes and on following up those already sent, as data for
 * the training module.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * The client asks for this module by `code`, "fiscal"; the file's own name plays no part in the
 * match. Order 60 places it after "estoque" with 50 and before "financeiro" with 70.
 */
const module: LessonModule = {
  code: "fiscal",
  title: "Notas fiscais",
  order: 60,
  lessons: [
    {
      id: "fiscal.emitir",
      title: "Emitir a NF-e de um pedido",
      summary: "A nota nasce do pedido, com os itens, os impostos e o transporte preenchidos.",
      instructions: [
        "Abra o pedido fechado.",
        'Clique em "Emitir nota" e confira os dados.',
        "Depois da autorização, envie o DANFE e o XML ao cliente.",
      ],
      route: "/pedidos",
      permission: "fiscal.nfe.cria",
    },
    {
      id: "fiscal.situacao",
      title: "Acompanhar as notas enviadas",
      summary: "Uma nota rejeitada ainda não vale. O motivo diz o que corrigir.",
      instructions: [
        'Na lista, filtre por "Situação" para achar as rejeitadas.',
        "Abra a nota, leia o motivo e corrija o cadastro ou o item.",
        "Envie de novo.",
      ],
      route: "/nfe",
      permission: "fiscal.nfe.consulta",
    },
    {
      id: "fiscal.servico",
      title: "Emitir uma NFS-e",
      summary: "Serviços têm uma nota própria, que vai para a prefeitura ou para o emissor nacional.",
      instructions: [
        'Clique em "Incluir", escolha o cliente e o serviço.',
        "Confira o valor e o ISS.",
        'Clique em "Emitir" e aguarde o número da nota.',
      ],
      route: "/nfse",
      permission: "fiscal.nfse.cria",
    },
  ],
};
/**
 * Whether a lesson is shown depends on its `permission` alone. Its `route` is passed to the client
 * without a check there.
 */
export default module;
