/** Inventory lists: the stock at the end of a day, at its cost. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import {
  InventarioLinhasSchema,
  InventarioSchema,
  InventarioService,
  type InventarioJson,
} from "#schema/inventario/inventario_pb.js";
import type { ReportFormatJson } from "#schema/report/report_pb.js";
import { isEmail } from "../../../src/core/format/text.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { answerOf, inReaderThread } from "../../core/threads.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { escapeHtml } from "../../core/pages.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { send } from "../messages/shared/sending.ts";
import { makeReportFile, mailReport, reportAnswer } from "../reports/shared/files.ts";
import { findReport } from "../reports/shared/store.ts";
import { isSameList, linesOf, makeList, storeList } from "./inventoryLines.ts";

const REPORT = "inventario_impressao";
const inventories = (context: Context) => context.records(InventarioSchema);

/** The list with its lines, of which there may be tens of thousands. */
function complete(context: Context, inventory: InventarioJson): InventarioJson {
  context.store.spend(inventory.totalItens);
  return { ...inventory, itens: linesOf(context, inventory.id) };
}

/** Settings from which the lines are made. */
function settled(context: Context, { data, estoqueId, categoriaId, ...inventory }: InventarioJson): InventarioJson {
  const moment = data ?? new Date().toISOString();
  if (dayOf(moment) > dayOf(new Date()))
    throw invalid("A data não pode estar no futuro: ninguém sabe o que haverá em estoque.", "inventario.data");
  return {
    ...inventory,
    data: moment,
    estoqueId,
    estoqueNome: estoqueId ? context.records(EstoqueSchema).get(estoqueId).nome : "",
    categoriaId,
    categoriaNome: categoriaId ? context.records(CategoriaSchema).get(categoriaId).nome : "",
  };
}

const none = {
  totalItens: 0,
  totalPedidos: 0,
  totalCusto: 0,
  totalAtacado: 0,
  total: 0,
  totalAprazo: 0,
  geradoEm: undefined,
  mudouEm: undefined,
} satisfies InventarioJson;

rule(InventarioService.method.create, ({ inventario = {} }, context) => {
  const { data, descricao, estoqueId, categoriaId, comPedidos } = inventario;
  return {
    inventario: inventories(context).create({
      ...settled(context, { data, descricao, estoqueId, categoriaId, comPedidos }),
      usuarioNome: context.caller.user?.name,
    }),
  };
});

rule(InventarioService.method.update, ({ id = "", inventario = {}, updateMask }, context) =>
  context.transaction(() => {
    const stored = inventories(context).get(id || inventario.id || "");
    const next = settled(context, changed(InventarioSchema, stored, inventario, updateMask));
    const isSame = isSameList(next, stored);
    // Delete the lines if day or place have changed, for which they would be wrong.
    if (!isSame && stored.geradoEm) context.records(InventarioLinhasSchema).update(stored.id!, {}, { version: false });
    return { inventario: inventories(context).update(stored.id!, isSame ? next : { ...next, ...none }) };
  }),
);

rule(InventarioService.method.get, ({ id = "" }, context) => ({
  inventario: complete(context, inventories(context).get(id)),
}));

const generate = inReaderThread("inventory", makeList);

rule(InventarioService.method.gerar, async ({ id = "" }, context) => {
  const inventory = inventories(context).get(id);
  storeList(context, inventory, await generate(context, inventory));
  return answerOf(InventarioService.method.get, { id }, context);
});

// --- Printing

function printed(context: Context, id: string) {
  const inventory = complete(context, inventories(context).get(id));
  if (!inventory.geradoEm) throw invalid("Gere a lista antes de imprimir.");
  const filter = [
    `Estoque em ${dayText(dayOf(inventory.data!))}`,
    inventory.estoqueNome || "todos os locais",
    inventory.categoriaNome,
  ]
    .filter(Boolean)
    .join(", ");
  return { ...inventory, filter };
}

rule(InventarioService.method.imprimir, async ({ id = "" }, context) => ({
  response: await reportAnswer(context, { modulo: REPORT, data: printed(context, id) }),
}));

const fileOf = inReaderThread("inventory file", (context, { id, format }: { id: string; format: ReportFormatJson }) => {
  const data = printed(context, id);
  return makeReportFile(context, {
    report: findReport(context, { modulo: REPORT }),
    data,
    format,
    name: `Inventario ${dayOf(data.data!)}`,
  });
});

rule(
  InventarioService.method.enviaPorEmail,
  async ({ id = "", email = "", format, subject, recipientName, integrationId }, context) => {
    const file = await fileOf(context, {
      id,
      format: format && format !== "REPORT_FORMAT_UNSPECIFIED" ? format : "REPORT_FORMAT_PDF",
    });
    const inventory = inventories(context).get(id);
    const day = dayText(dayOf(inventory.data!));
    const title = subject || `Inventário de ${day}`;
    const text = `${recipientName ? `${recipientName}, segue` : "Segue"} o inventário de estoque de ${day}.`;
    if (!integrationId) mailReport(context, { to: email, subject: title, text, file });
    else {
      if (!isEmail(email)) throw invalid("Informe um e-mail válido.", "email");
      send(
        context,
        [
          {
            channel: "CHANNEL_EMAIL",
            type: "MESSAGE_TYPE_NOTICE",
            participantIds: [email],
            title,
            content: escapeHtml(text),
            integrationId,
          },
        ],
        undefined,
        [file],
      );
    }
    return answerOf(InventarioService.method.get, { id }, context);
  },
);
