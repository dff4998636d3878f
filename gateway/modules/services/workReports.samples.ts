/** Samples of service orders with daily reports: posted, open, and a draft. */
import { MarcaSchema } from "#schema/marca/marca_pb.js";
import { type RdoEquipeJson, RdoSchema } from "#schema/rdo/rdo_pb.js";
import { TipoObjetoSchema } from "#schema/tipoObjeto/tipoObjeto_pb.js";
import type { Sample } from "../../core/samples/samples.ts";
import { isOptician } from "../optics/shared/trade.ts";
import { orders } from "../orders/shared/orders.ts";
import { suggestHours } from "./overtime.ts";
import { postHours } from "./postings.ts";
import { ofOrder } from "./shared/ofOrder.ts";

export const after = ["config", "person", "pipelines", "services", "soldDocuments", "soldPolicies"];

const brands = ["Linea Uno", "Moca Real", "Grão Fino", "Vapor", "Serra Fria"];
const things = ["Máquina de espresso", "Moinho", "Cafeteira", "Balança", "Vitrine refrigerada"];
const work = [
  "Desmontagem e limpeza do grupo.",
  "Troca das vedações e teste de pressão.",
  "Regulagem do moinho e entrega ao cliente.",
];

const sample: Sample = (context, size) => {
  if (isOptician(context)) return;
  for (const nome of brands) context.records(MarcaSchema).create({ nome });
  for (const nome of things) context.records(TipoObjetoSchema).create({ nome });
  const open = orders(context).list({
    match: { tipo: "os", situacao: "PENDENTE" },
    orderBy: [{ fieldName: "numero" }],
    limit: size === "full" ? 3 : 1,
  });
  for (const [place, order] of open.entries()) {
    for (const [index, servicoRealizado] of work.entries()) {
      const at = (hours: number) => {
        const moment = new Date(Date.now() - (work.length - index) * 86_400_000);
        moment.setHours(hours, 0, 0, 0);
        return moment.toISOString();
      };
      const rows: RdoEquipeJson[] = [
        {
          pessoaNome: "Davi Moreira",
          funcao: "Técnico",
          entrada: at(8),
          saida: at(index === 1 ? 19 : 17),
          intervaloMinutos: 60,
        },
        { pessoaNome: "Lívia Prado", funcao: "Auxiliar", entrada: at(8), saida: at(12), intervaloMinutos: 0 },
      ];
      const hours = suggestHours(rows);
      const isDraft = place > 0 && index === work.length - 1;
      context.records(RdoSchema).create({
        ...ofOrder(order),
        pedidoId: order.id,
        sequencia: index + 1,
        codigo: `${order.numero}-${index + 1}`,
        dataExecucao: at(12),
        situacaoServico:
          index === 1 && place === 1
            ? "SITUACAO_SERVICO_IMPEDIDO"
            : index === work.length - 1
              ? "SITUACAO_SERVICO_CONCLUIDO"
              : "SITUACAO_SERVICO_EM_ANDAMENTO",
        impedimentos: index === 1 && place === 1 ? "Faltou energia das 14h às 16h." : "",
        servicoRealizado,
        equipe: rows.map((row, at) => ({ id: String(at + 1), ...row, ...hours[at] })),
        status: isDraft ? "RDO_STATUS_RASCUNHO" : "RDO_STATUS_FINALIZADO",
        ...(!isDraft && { finalizadoEm: at(20) }),
      });
    }
    if (place === 0) postHours(context, { pedidoId: order.id }, null);
  }
};
export default sample;
