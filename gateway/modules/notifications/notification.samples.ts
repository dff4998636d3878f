import type { NotificationJson } from "#schema/notification/notification_pb.js";
import { members, saveNotice } from "../../core/notifications.ts";
import { newId } from "../../core/records.ts";
import type { Sample } from "../../core/samples/samples.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

const notices: [age: number, notice: NotificationJson][] = [
  [
    12 * MINUTE,
    {
      category: "estoque",
      priority: "PRIORITY_HIGH",
      title: "Café torrado 500 g abaixo do mínimo",
      body: "Restam 6 unidades; o mínimo é 24.",
    },
  ],
  [
    95 * MINUTE,
    {
      category: "fiscal",
      priority: "PRIORITY_URGENT",
      title: "Uma NFS-e foi rejeitada",
      body: "Corrija o que a prefeitura apontou e envie de novo.",
    },
  ],
  [
    5 * 60 * MINUTE,
    { category: "vendas", title: "Meta do dia alcançada", body: "As vendas de hoje chegaram à meta da equipe." },
  ],
  [
    DAY + 40 * MINUTE,
    {
      category: "financeiro",
      title: "3 contas vencem amanhã",
      body: "Total de R$ 2.318,40, a maior para Laticínios Vale do Sol.",
      read: true,
    },
  ],
  [
    DAY + 3 * 60 * MINUTE,
    {
      category: "atendimento",
      title: "Nova avaliação de cliente",
      body: "Mariana Prado deu 5 estrelas e elogiou a entrega.",
      read: true,
    },
  ],
  [
    4 * DAY,
    {
      category: "comunicado",
      title: "Inventário no próximo domingo",
      body: "A loja abre ao meio-dia. Quem participa da contagem entra às 7h.",
      read: true,
    },
  ],
  [
    9 * DAY,
    {
      category: "sistema",
      title: "Bem-vindo",
      body: "Aqui ficam os avisos do que acontece na empresa. Em Configurar você escolhe quais deseja receber.",
      read: true,
    },
  ],
];

const sample: Sample = (context, size) => {
  for (const { id: userId } of members(context)) {
    for (const [age, notice] of size === "full" ? notices : notices.slice(-1)) {
      const createdAt = new Date(Date.now() - age).toISOString();
      saveNotice(context, {
        priority: "PRIORITY_NORMAL",
        read: false,
        archived: false,
        ...notice,
        id: newId(),
        userId,
        createdAt,
      });
    }
  }
};
export default sample;
export const demoOnly = true;
