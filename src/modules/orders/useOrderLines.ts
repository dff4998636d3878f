import { computed, ref } from "vue";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import { useAppStore } from "@/core/stores/app";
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

/** How wide the totals of lines are on a phone: also the first one that somebody types may be above a thousand. */
export const TOTAL_ON_PHONE = 106;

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

  /** The current line with the changed cell: a colleague may have changed another cell meanwhile. */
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
    // A line of its own for each: what was typed into the next cell meanwhile is no second click.
    const isSaved = await useWork(`${noun} não salvo`, "notice").run(() =>
      stored(() => schema.save() as Promise<unknown>),
    );
    // The cell shows what the server has.
    if (!isSaved) await service.atualizaEtapaEHistorico().catch(() => undefined);
  }

  async function remove({ id }: Line): Promise<void> {
    if (await useWork(`${noun} não excluído`, "notice").run(() => stored(() => schema.crudDelete(id)))) onRemoved();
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

  const app = useAppStore();
  /** On a phone a touch opens the line, and its name has the button's room. */
  const touch = ({ data }: { data: Line }) => void (app.isMobile && open(data));
  const actions = computed(() => [
    ...(app.isMobile ? [] : [{ id: "edit", text: `Abrir ${noun.toLowerCase()}`, icon: "edit" }]),
    ...(readonly() ? [] : [{ id: "remove", text: `Excluir ${noun.toLowerCase()}`, icon: "ri-delete-bin-line" }]),
  ]);

  return { isEditing, open, withCell, save, remove, move, touch, actions };
}
