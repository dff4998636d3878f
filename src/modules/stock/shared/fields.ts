import type { GenerateExpiredBatchOutputRequestJson } from "#schema/batch/batch_pb.js";
import type { AjustarEstoqueRequestJson } from "#schema/produto/service_pb.js";
import type { ComponentJson, SerialJson } from "#schema/serial/serial_pb.js";
import type { InventarioJson } from "#schema/inventario/inventario_pb.js";
import type { EstoqueJson } from "#schema/estoque/estoque_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const estoqueFields = {
  [OF]: "estoque.Estoque",
  nome: { caption: "Nome" },
  descricao: { caption: "Descrição" },
} satisfies Fields<EstoqueJson>;

export const inventarioFields = {
  [OF]: "inventario.Inventario",
  descricao: { caption: "Descrição" },
} satisfies Fields<InventarioJson>;

export const componentFields = {
  [OF]: "serial.Component",
  description: { caption: "Componente" },
  serialNumber: { caption: "Nº de série do componente" },
} satisfies Fields<ComponentJson>;

export const serialFields = {
  [OF]: "serial.Serial",
  serialNumber: { caption: "Nº de série" },
  notes: { caption: "Anotações" },
} satisfies Fields<SerialJson>;

export const adjustStockFields = {
  [OF]: "produto.AjustarEstoqueRequest",
  motivo: { caption: "Motivo" },
} satisfies Fields<AjustarEstoqueRequestJson>;

export const expiredOutputFields = {
  [OF]: "batch.GenerateExpiredBatchOutputRequest",
  reason: { caption: "Motivo" },
  obs: { caption: "Observação" },
} satisfies Fields<GenerateExpiredBatchOutputRequestJson>;
