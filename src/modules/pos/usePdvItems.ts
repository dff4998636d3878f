/** The lines of the sale at the counter: one list of products and services, changed and taken out one by one. */
import { computed, reactive, ref, toRef } from "vue";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { fromCents, lineTotal, toCents } from "@/core/money/money";
import { useAppStore } from "@/core/stores/app";
import { PRICE_RIGHT } from "@/modules/orders/shared/limits";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { isPumped } from "@/modules/orders/shared/pumped";
import type { TrackedResult } from "@/modules/stock/shared/TrackedChoice.vue";
import { productIdOf } from "@/modules/products/shared/productIdOf";
import type { EntryWidget } from "./usePdv";

/**
 * The entry and the open state are asked for through functions, so each use reads them as they are
 * then; `entry` may give null or undefined, hence the `?.` on its calls.
 */
interface Host {
  service: PedidoService;
  entry: () => EntryWidget | null | undefined;
  vendaAberta: () => boolean;
}

export function usePdvItems({ service, entry, vendaAberta }: Host) {
  const app = useAppStore();
  const saving = useWork("Desconto do item", "notice");
  const state = reactive({
    mostraDescontoItem: false,
    salvandoDescontoItem: toRef(saving, "isBusy"),
    quantidadeItemEdicao: 0,
    valorUnitarioItemEdicao: 0,
    descontoItemValor: 0,
    obsItemEdicao: "",
    /** What the kitchen has to know of the dish, such as "sem cebola". */
    observacaoItemEdicao: "",
  });
  // A product row from `itens` is the record's own object, a service row a copy under product
  // field names. Changes are therefore written to the selected record of the line's schema, not to
  // this row.
  const currentSelectedRow = ref<PedidoProdutoJson | null>(null);
  const sale = computed(() => service.record);

  const podeAlterarValorUnitarioItem = computed(() => app.hasPermission(PRICE_RIGHT));
  const podeEditarItem = computed(() => vendaAberta() && app.hasPermission("vendas.pedido.altera"));
  const subtotalDescontoItem = computed(() =>
    fromCents(lineTotal(state.valorUnitarioItemEdicao, state.quantidadeItemEdicao)),
  );

  /** Products and services, as they stand in one list on the screen. */
  const itens = computed((): PedidoProdutoJson[] => [
    ...(sale.value.produtos ?? []),
    ...(sale.value.servicos ?? []).map(
      (line) => ({ ...line, nome: line.servicoNome, valorTotal: line.total }) as PedidoProdutoJson,
    ),
  ]);
  /** Each kind has calls of its own. */
  const linesOf = (row: { id?: string }) =>
    (sale.value.servicos?.some(({ id }) => id === row.id)
      ? service.servicosSchema
      : service.produtosSchema) as typeof service.produtosSchema;

  /** Whoever opens a closed sale and wants to change its lines has a customer with an exchange before him. */
  const tellClosed = () =>
    sale.value.situacao === "FECHADO" &&
    $showMessage({
      title: "Venda fechada",
      type: "info",
      message: "Os itens não mudam mais. Para trocar ou devolver um deles, use Devoluções.",
    });

  // Fills the draft from the row and shows the dialog; the row itself stays as it is until
  // `salvarDescontoItem`. Called without an argument it takes the selected row.
  function abrirDescontoItem(row = currentSelectedRow.value) {
    if (!row?.id) return;
    // `podeEditarItem` is false for a sale that is not open and for a missing permission alike.
    // `tellClosed` speaks up just for FECHADO, so in an open sale without the permission the call
    // ends without a message.
    if (!podeEditarItem.value) return void tellClosed();
    if (isPumped(row))
      return $showMessage({
        title: "Editar item",
        type: "info",
        message: "Este item veio da bomba: litros e valor são os que ela mediu. Para tirá-lo da venda, cancele o item.",
      });
    currentSelectedRow.value = row;
    Object.assign(state, {
      descontoItemValor: row.descontoValor || 0,
      quantidadeItemEdicao: row.quantidade || 0,
      valorUnitarioItemEdicao: row.valorUnitario || 0,
      obsItemEdicao: row.obs || "",
      observacaoItemEdicao: row.observacao || "",
      mostraDescontoItem: true,
    });
  }

  // Gives the first fault of the draft, or undefined when it may be saved. The tuple holds title,
  // message and how long the message stays, in that order.
  function itemFault(row: PedidoProdutoJson): [title: string, message: string, duration: number] | undefined {
    // Written as a negated `> 0` so that a quantity which is no number fails too: `Number("abc")`
    // is NaN, and `NaN <= 0` would have let it through.
    if (!(Number(state.quantidadeItemEdicao) > 0))
      return ["Editar item", "Informe uma quantidade maior que zero.", 3000];
    // A description is demanded just where the row already had one; blanks alone count as empty.
    if (row.obs && !state.obsItemEdicao.trim()) return ["Editar item", "Informe a descrição adicional do item.", 3000];
    if (Number(state.descontoItemValor) < 0)
      return ["Desconto do item", "Informe um desconto maior ou igual a zero.", 3000];
    // Compared in cents, so rounding of fractions cannot decide. At price 10 and quantity 2 a
    // discount of 20 passes, being equal to the subtotal, while 20.01 is refused.
    const isMore = toCents(state.descontoItemValor) > toCents(subtotalDescontoItem.value);
    return isMore ? ["Desconto do item", "O desconto não pode ser maior que o subtotal do item.", 3500] : undefined;
  }

  /** Asks for the serial numbers anew when the quantity no longer fits them. */
  async function unitsFor(row: PedidoProdutoJson, quantity: number): Promise<TrackedResult | undefined> {
    const named = row.serial?.serialNumbers?.length ?? 0;
    // An empty object means that nothing about the serials changes and saving goes on; undefined
    // means that no choice was made and saving stops. Two serials with quantity 2 give `{}`, with
    // quantity 3 they are asked for again.
    if (!named || named === quantity) return {};
    return entry()?.choose({
      productId: productIdOf(row),
      productName: row.nome,
      un: row.un,
      quantity,
      stockId: sale.value.estoqueId,
      serial: row.serial,
      hasSerialControl: true,
      isNamed: true,
    });
  }

  async function salvarDescontoItem() {
    // Held in a constant, so another selection during the waits below does not change which line
    // is saved.
    const row = currentSelectedRow.value;
    if (!row?.id) return void (state.mostraDescontoItem = false);
    const fault = itemFault(row);
    if (fault) return $showMessage({ title: fault[0], type: "warning", message: fault[1], time: fault[2] });
    const items = linesOf(row);
    await saving.run(async () => {
      const units = await unitsFor(row, Number(state.quantidadeItemEdicao ?? 0));
      // Leaves the dialog open with its draft, since nothing was chosen and nothing has been
      // written yet.
      if (!units) return;
      // Has to come before the assignment: `items.record` is the line that `select` points to.
      items.select(items.getIndexByRecord(row));
      Object.assign(items.record, {
        descontoValor: state.descontoItemValor ?? 0,
        quantidade: state.quantidadeItemEdicao,
        valorUnitario: state.valorUnitarioItemEdicao,
        observacao: state.observacaoItemEdicao.trim(),
        ...units,
        ...(row.obs && { obs: state.obsItemEdicao.trim() }),
      });
      await items.save();
      // Looked up again by id because `itens` may hold other objects after saving; if the line is
      // no longer there, the selection becomes null.
      currentSelectedRow.value = itens.value.find(({ id }) => id === row.id) ?? null;
      state.mostraDescontoItem = false;
      $showMessage({ title: "Editar item", type: "success", message: "Item atualizado.", time: 2500 });
    });
  }

  // Without a selection the last row of `itens` goes. Services stand after products there, so with
  // products A and B and service S it is S.
  async function cancelaItem(row = currentSelectedRow.value ?? itens.value.at(-1) ?? null) {
    // The row is settled before this wait, but `vendaAberta` is asked after it, so a sale closed
    // in the meantime keeps its lines.
    await entry()?.idle();
    const { id, nome = "" } = row ?? {};
    if (!row || !id) return;
    if (!vendaAberta()) return void tellClosed();
    const isGone = await useWork("Cancelamento de Item", "notice").run(() => linesOf(row).crudDelete(id), {
      done: `Item cancelado! ${nome}`.trim(),
    });
    // The selection survives a cancellation that did not succeed, while the focus goes back to the
    // entry either way.
    if (isGone) currentSelectedRow.value = null;
    entry()?.focus();
  }

  return {
    state,
    currentSelectedRow,
    podeAlterarValorUnitarioItem,
    podeEditarItem,
    subtotalDescontoItem,
    itens,
    abrirDescontoItem,
    salvarDescontoItem,
    cancelaItem,
  };
}
