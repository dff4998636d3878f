import { computed, ref } from "vue";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { isKit } from "@/modules/products/shared/composition";
import { productIdOf } from "@/modules/products/shared/productIdOf";
import type { TrackedItem, TrackedResult } from "@/modules/stock/shared/TrackedChoice.vue";
import { isControlled } from "@/modules/tax/shared/farmaciaOpcoes";

interface Options {
  isActive: () => boolean;
  stockId: () => string | undefined;
  products: (ids: string[]) => Promise<ProdutoJson[]>;
  choose: (item: TrackedItem) => Promise<TrackedResult | undefined> | undefined;
  save: (line: PedidoProdutoJson) => Promise<unknown>;
}

/** The selected line of a document may still have to say which batch or which units it takes. */
export function useUntoldLine({ isActive, stockId, products, choose, save }: Options) {
  const line = ref<PedidoProdutoJson>();
  const asksSerial = ref(false);
  const asksBatch = ref(false);
  const load = useLoad();

  async function select(row?: PedidoProdutoJson) {
    load.drop();
    line.value = row;
    asksSerial.value = asksBatch.value = false;
    const [hasSerial, hasBatch] = [Boolean(row?.serial?.serialNumbers?.length), Boolean(row?.batch?.id)];
    if (!isActive() || !row?.produtoId || (hasSerial && hasBatch)) return;
    const { produtoId } = row;
    // If the product cannot be loaded, no batch or serial number is asked for.
    await load.run(
      () => products([produtoId]),
      ([product]) => {
        if (!product || isKit(product)) return;
        asksSerial.value = !hasSerial && Boolean(product.hasSerialControl);
        asksBatch.value = !hasBatch && Boolean(product.hasBatchControl);
      },
    );
  }

  const itemOf = (row: PedidoProdutoJson): TrackedItem => ({
    productId: productIdOf(row),
    productName: row.nome,
    un: row.un,
    quantity: Number(row.quantidade ?? 1),
    stockId: stockId(),
    serial: row.serial,
    umLote: isControlled(row),
  });

  async function tell() {
    const row = line.value!;
    const choice = await choose({
      ...itemOf(row),
      hasSerialControl: asksSerial.value,
      hasBatchControl: asksBatch.value,
    });
    if (!choice) return;
    await save({ ...row, ...choice });
    await select();
  }

  /** Asks for other serial numbers when the quantity changes; answers nothing if the user cancels. */
  async function withUnits(row: PedidoProdutoJson): Promise<PedidoProdutoJson | undefined> {
    const named = row.serial?.serialNumbers?.length ?? 0;
    if (!named || named === Number(row.quantidade)) return row;
    const choice = await choose({ ...itemOf(row), hasSerialControl: true, isNamed: true });
    return choice && { ...row, ...choice };
  }

  const question = computed(() => (asksSerial.value ? "nº de série" : asksBatch.value ? "lote" : ""));
  return { line, question, select, tell, withUnits };
}
