import { CrudSchema } from "#schema/crud/crud_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

const lists = {
  cargo: ["Atendente", "Caixa", "Comprador", "Conferente", "Gerente de loja", "Motorista", "Repositor"],
  "motivo de perda": ["Avaria no transporte", "Embalagem violada", "Validade vencida"],
  setor: ["Administrativo", "Compras", "Depósito", "Frente de loja"],
};

const sample: Sample = (context) => {
  const records = context.records(CrudSchema);
  for (const [type, names] of Object.entries(lists)) for (const name of names) records.create({ type, name });
};
export default sample;
