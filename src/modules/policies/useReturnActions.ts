/** What the screen of returns does with the open one, beyond typing. */
import { ref, toRaw, watch } from "vue";
import type {
  DevolucaoJson,
  DevolucaoProdutoJson,
  ItemPedidoJson,
  ItensPedidoResponseJson,
  VendaDoClienteRequestJson,
  VendaDoClienteResponseJson,
} from "#schema/devolucao/devolucao_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { quantityText } from "@/core/format/numbers";
import { fromCents, lineTotal, round } from "@/core/money/money";
import { during } from "@/core/services/waitText";
import { useAlertStore } from "@/core/stores/alert";
import { cleanKey } from "@/modules/nfe/shared/accessKey";
import { NfeService } from "@/modules/nfe/shared/NfeService";
import { noteKinds, type OwnNote, ownNotes } from "@/modules/nfe/shared/noteKinds";
import type { DevolucaoService } from "./DevolucaoService";

interface ChosenOrder {
  id?: string;
  numero?: number | string;
}

/** What of the sale can still come back, at what was paid for it. */
const returnable = ({ itens = [] }: ItensPedidoResponseJson) =>
  itens.filter(({ quantidadeDisponivel }) => Number(quantidadeDisponivel) > 0);

/**
 * A running count for one import: `linesFor` lowers it, and what is left at the end goes into the
 * warning.
 */
interface Typed {
  item: DevolucaoProdutoJson;
  /** What no line of the sale has taken yet. */
  left: number;
}

/** The lines from which the typed items come, as many as were typed. Of pieces with serial numbers the user says which. */
const linesFor = (items: readonly ItemPedidoJson[], typed: Typed[]): ItemPedidoJson[] =>
  items.flatMap((line) => {
    // An item that is used up is passed over, so a product typed twice moves on to its second
    // entry. A missing variation equals an empty one.
    const same = typed.find(
      ({ item, left }) =>
        left > 0 &&
        item.produtoId === line.produtoId &&
        (item.variationProductId || "") === (line.variationProductId || ""),
    );
    if (!same) return [];
    const available = Number(line.quantidadeDisponivel);
    // With 5 typed and lines of 2 and 4 available, the first line gives 2 and leaves 3, the second
    // gives 3 and leaves 0.
    const taken = Math.min(same.left, available);
    // Without rounding, 1.1 less 1 less 0.1 would leave a tiny positive rest, and the item would
    // be reported as not being of this order.
    same.left = round(same.left - taken, 6);
    // A line with serial numbers keeps its whole available quantity for the user to choose from,
    // though only the taken part is counted off.
    return [{ ...line, quantidadeDisponivel: line.seriais?.length ? available : taken }];
  });

/**
 * What is available becomes the returned quantity. The id is just the position counted from 1,
 * which works because an import replaces the whole list.
 */
const lineOf = (
  { vendaItemId, produtoId, variationProductId, produtoNome, codigo, un, ...sold }: ItemPedidoJson,
  index: number,
): DevolucaoProdutoJson => ({
  id: String(index + 1),
  vendaItemId,
  produtoId,
  variationProductId,
  produtoNome,
  codigo,
  un,
  quantidade: Number(sold.quantidadeDisponivel),
  valorUnitario: Number(sold.valorUnitario),
  total: fromCents(lineTotal(sold.valorUnitario, sold.quantidadeDisponivel)),
});

/**
 * `save` is supplied by the caller and runs only after an import has filled the return. The
 * watcher at the end starts at once, so a return that is already open is looked at too.
 */
export function useReturnActions(service: DevolucaoService, save: () => Promise<unknown>) {
  const lookup = ref({ id: "", numero: "" });
  const reading = useLoad("Importar Pedido");
  const saving = useWork("Importar Pedido");
  const searching = useWork("NF de origem");
  const originNote = ref<{ id: string; component: string; title: string }>();

  const warn = (title: string, message: string) => useAlertStore().show({ title, type: "warning", message });

  /** The open return becomes one of this sale. */
  function fillFrom(order: ChosenOrder, answer: ItensPedidoResponseJson, items: readonly ItemPedidoJson[]) {
    const open: DevolucaoJson = service.record;
    open.vendaId = order.id;
    open.vendaNumero = answer.vendaNumero || String(order.numero ?? "");
    // A sale without a key leaves the one that was typed.
    open.chaveNfeOrigem = answer.chaveNfeOrigem || open.chaveNfeOrigem;
    // Merged, so that details the answer does not carry survive; an answer without a customer id
    // changes nothing.
    if (answer.pessoa?.id) open.pessoa = { ...open.pessoa, ...answer.pessoa };
    // The model gives the defaults and the fields from the sale go over them.
    open.produtos = items.map((item, index) => ({
      ...service.produtosSchema.getModel(),
      ...lineOf(item, index),
    }));
    service.selectChildrenData();
  }

  /** `wanted`: only these of its items, instead of all that can come back. */
  async function importaPedido(order: ChosenOrder | null, wanted?: readonly DevolucaoProdutoJson[]): Promise<void> {
    const { id = "", numero = "" } = order ?? {};
    // Without an id the number is emptied too, so the lookup does not show a number that belongs
    // to no order.
    lookup.value = { id, numero: id && String(numero) };
    if (!order || !id) return reading.drop();
    // Kept before waiting, since the service may hold another return by the time the answer comes.
    // A record object that was replaced still counts as the same return if its id is the same; one
    // without an id is known only by the object itself.
    const record = service.record;
    // Whether the return for which the items were loaded is still open.
    const isStillOpen = () =>
      toRaw(service.record) === toRaw(record) || Boolean(record.id && record.id === service.record.id);
    const failed = "Falha ao importar os itens do pedido.";
    // Counts on its own objects, leaving the wanted items unchanged. They may be the open return's
    // own list, which `fillFrom` replaces.
    const typed = wanted?.map((item): Typed => ({ item, left: Number(item.quantidade) }));
    // Stays false if loading fails, another return was opened or nothing can be taken; then
    // nothing is saved.
    let isFilled = false;
    await during(service, "Importando itens do pedido...", async () => {
      await reading.run(
        () => service.itensPedido(id),
        (answer) => {
          if (!isStillOpen()) return;
          const items = typed ? linesFor(returnable(answer), typed) : returnable(answer);
          isFilled = items.length > 0;
          // With no line to take, the return keeps the products it had.
          if (isFilled) fillFrom(order, answer, items);
          else void warn("Importar Pedido", "Todos os itens deste pedido já foram devolvidos.");
        },
        { failed },
      );
      // Read after the load, so that the message counts the imported lines and not the earlier
      // ones.
      const { produtos = [], vendaNumero } = service.record;
      const done = `${produtos.length} item(ns) importado(s) do pedido Nº ${vendaNumero}.`;
      if (!isFilled || !(await saving.run(save, { done, failed }))) return;
      // Also holds what was typed beyond the available quantity: 5 typed with 2 available leaves 3
      // to be named.
      const others = (typed ?? []).filter(({ left }) => left > 0);
      const names = others.map(({ item, left }) => `${quantityText(left)} ${item.un ?? ""} ${item.produtoNome}`);
      if (names.length)
        void warn("Importar Pedido", `Não são deste pedido: ${names.join(", ")}. Faça outra devolução para eles.`);
    });
  }

  /** A sale to this customer from which an item that was entered without one may come. */
  const purchase = ref<VendaDoClienteResponseJson>({});
  const looking = useLoad();
  // The question is given as text so that the watcher compares it by value: editing a quantity
  // does not ask again, changing a product or the customer does. It is empty unless the return is
  // pending, has a customer and items, and has no sale yet.
  const loose = () => {
    const { situacao, vendaId, pessoa } = service.record;
    const items = service.produtosSchema.list.map(({ produtoId, variationProductId }) => ({
      produtoId,
      variationProductId,
    }));
    return situacao === "PENDENTE" && !vendaId && pessoa?.id && items.length
      ? JSON.stringify({ pessoaId: pessoa.id, produtos: items })
      : "";
  };
  watch(
    loose,
    (question) => {
      // The earlier answer goes first, so that a sale found for other items is not offered while
      // the new question runs.
      purchase.value = {};
      looking.drop();
      if (question)
        void looking.run(
          () => service.vendaDoCliente(JSON.parse(question) as VendaDoClienteRequestJson),
          (answer) => (purchase.value = answer),
        );
    },
    { immediate: true },
  );
  // The typed list goes along as `wanted`, so only those items and quantities are taken from the
  // sale.
  const takePurchase = () =>
    importaPedido({ id: purchase.value.vendaId, numero: purchase.value.vendaNumero }, service.produtosSchema.list);

  /** Opens the note with which the goods were sold. */
  async function abreNotaOrigem(): Promise<void> {
    const key = cleanKey(service.record.chaveNfeOrigem);
    if (key.length !== 44) {
      void warn("NF de origem", "Informe uma chave de acesso válida com 44 dígitos.");
      return;
    }
    await searching.run(async () => {
      // Characters 21 and 22 of an access key are the document's model, which tells the likelier
      // kind.
      const isOfModel = (kind: OwnNote) => noteKinds[kind].model === key.slice(20, 22);
      // The matching kind moves to the front and the others keep their order. `toSorted` makes a
      // copy, so the shared list is not reordered.
      const kinds = ownNotes.toSorted((a, b) => Number(isOfModel(b)) - Number(isOfModel(a)));
      for (const kind of kinds) {
        const [note] = await new NfeService(kind).listByChaves(kind, [key]);
        // A kind without a hit passes on to the next, so a note filed under another kind than its
        // key suggests is still found. The first hit ends the search.
        if (!note?.id) continue;
        const { screen: component, nome } = noteKinds[kind];
        originNote.value = { id: note.id, component, title: `${nome} de origem` };
        return;
      }
      // Reached only when no kind had the note.
      void warn("NF de origem", "Nota não encontrada no sistema para esta chave de acesso.");
    });
  }

  return { lookup, searching, originNote, importaPedido, abreNotaOrigem, purchase, takePurchase };
}
