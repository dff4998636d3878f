import { computed, ref } from "vue";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import { $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import { moveItem } from "@/modules/orders/itemOrder";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";

interface Options {
  service: PedidoService;
  kind: "produtos" | "servicos";
  readonly: () => boolean | undefined;
  stored: <R>(step: () => Promise<R>) => Promise<R>;
  /** After a line was taken out. */
  onRemoved: () => void;
}

/** Opening, changing, moving and taking out the lines of a document: products and services alike. */
export function useOrderLines<Line extends PedidoProdutoJson | PedidoServicoJson>({
  service,
  kind,
  readonly,
  stored,
  onRemoved,
}: Options) {
  const noun = kind === "produtos" ? "Item" : "Serviço";
  const schema = kind === "produtos" ? service.produtosSchema : service.servicosSchema;
  const isEditing = ref(false);

  function select(line: Line): void {
    schema.select(schema.getIndexByRecord(line as never));
  }

  function open(line: Line): void {
    select(line);
    isEditing.value = true;
  }

  /** The line as it stands now, with what was typed into one of its cells: a colleague may have changed another one since. */
  const withCell = ({ data, field, value }: { data: Line; field: string; value: unknown }): Line => ({
    ...((service.record[kind] as Line[] | undefined)?.find(({ id }) => id === data.id) ?? data),
    [field]: value,
  });

  async function save(line: Line): Promise<void> {
    select(line);
    // The grid writes into the row itself; what the server knows is a copy of its own.
    const known = (service.receivedRecord[kind] as Line[] | undefined)?.find(({ id }) => id === line.id);
    if (known) schema.setRecord(known as never);
    Object.assign(schema.record, line);
    try {
      await stored(() => schema.save() as Promise<unknown>);
    } catch (failure) {
      $showMessage({ title: `${noun} não salvo`, type: "error", message: getErrorMessage(failure) });
      // The cell shows what the server has.
      await service.atualizaEtapaEHistorico().catch(() => undefined);
    }
  }

  async function remove({ id }: Line): Promise<void> {
    try {
      await stored(() => schema.crudDelete(id));
      onRemoved();
    } catch (failure) {
      $showMessage({ title: `${noun} não excluído`, type: "error", message: getErrorMessage(failure) });
    }
  }

  const move = (position: number) =>
    moveItem(
      service,
      kind === "produtos" ? "produtoIds" : "servicoIds",
      (service.record[kind] ?? []).map(({ id }) => id!),
      schema.record.id!,
      position,
      stored,
    );

  const actions = computed(() => [
    { id: "edit", text: `Abrir ${noun.toLowerCase()}`, icon: "edit" },
    ...(readonly() ? [] : [{ id: "remove", text: `Excluir ${noun.toLowerCase()}`, icon: "ri-delete-bin-line" }]),
  ]);

  return { isEditing, open, withCell, save, remove, move, actions };
}
