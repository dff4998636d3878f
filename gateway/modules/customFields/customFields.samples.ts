import { CustomFieldSchema, type CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

const fields: CustomFieldJson[] = [
  { entityType: "person", key: "aniversario", label: "Aniversário", type: "DATE" },
  {
    entityType: "person",
    key: "como_conheceu",
    label: "Como nos conheceu",
    type: "SELECT",
    options: ["Indicação", "Instagram", "Passou em frente", "Feira", "Site"],
  },
  { entityType: "person", key: "aceita_substituicao", label: "Aceita troca por produto parecido", type: "BOOLEAN" },
  {
    entityType: "pedido",
    key: "ocasiao",
    label: "Ocasião",
    type: "SELECT",
    options: ["Uso próprio", "Presente", "Evento"],
  },
];

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const records = context.records(CustomFieldSchema);
  fields.forEach((field, position) => records.create({ ...field, active: true, position: position + 1 }));
};
export default sample;
