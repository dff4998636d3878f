/** Custom fields of a company: which records have them, and the keys of their values. */
import type { DescMessage } from "@bufbuild/protobuf";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { CustomFieldSchema, CustomFieldService, type CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { CaseSchema } from "#schema/supportcenter/case/case_pb.js";
import { VisitorSchema } from "#schema/supportcenter/visitor/visitor_pb.js";
import { hasOptions, keyFromLabel, OPTION_SEPARATOR, readValue } from "../../../src/core/format/ownFields.ts";
import { inPieces } from "../../core/pieces.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { renameInSegments } from "../marketing/shared/criteria.ts";

const entities = [
  { type: "person", label: "Pessoas" },
  { type: "pedido", label: "Pedidos, orçamentos e ordens de serviço" },
  { type: "deal", label: "Negócios" },
  { type: "visitor", label: "Visitantes" },
  { type: "case", label: "Atendimentos" },
];

rule(CustomFieldService.method.listEntityTypes, () => ({ entities }));

rule(
  CustomFieldService.method.listCustomField,
  ({ entityType = "", entityTypes = [], onlyActive, ...request }, _context, generic) => {
    const kinds = [...entityTypes, ...(entityType ? [entityType] : [])];
    const conditions = [
      ...(request.filter?.conditions ?? []),
      ...(kinds.length ? [{ fieldName: "entityType", operator: "IN", value: kinds.join(",") } as const] : []),
      ...(onlyActive ? [{ fieldName: "active", value: "true" }] : []),
    ];
    const orderBy = request.filter?.orderBy?.length
      ? request.filter.orderBy
      : [{ fieldName: "entityType" }, { fieldName: "position" }];
    return generic({ ...request, filter: { ...request.filter, conditions, orderBy } });
  },
);

function check(field: CustomFieldJson, context: Context): CustomFieldJson {
  const { id, entityType, label = "", options = [], defaultValue } = field;
  if (!entities.some(({ type }) => type === entityType))
    throw invalid("Escolha em que cadastro o campo aparece.", "customField.entityType");
  const texts = [...new Set(options.map((option) => option.trim()).filter(Boolean))];
  if (hasOptions(field) && texts.length === 0)
    throw invalid("Escreva as opções que a lista oferece.", "customField.options");
  if (texts.some((text) => text.includes(OPTION_SEPARATOR))) {
    throw invalid(`Uma opção não pode conter "${OPTION_SEPARATOR}".`, "customField.options");
  }
  if (defaultValue && readValue({ ...field, options: texts }, defaultValue) === undefined) {
    throw invalid("O valor inicial não serve para um campo deste tipo.", "customField.defaultValue");
  }
  const others = context.records(CustomFieldSchema).list({ match: { entityType } });
  const isSame = (other: CustomFieldJson) => other.id !== id && keyFromLabel(other.label!) === keyFromLabel(label);
  if (others.some(isSame)) throw invalid(`Este cadastro já tem um campo "${label}".`, "customField.label");
  return { ...field, options: texts };
}

beforeRestoring(CustomFieldSchema, (context, field) => void check(field, context));

/** A new key, which no field has or had: values of a deleted field must not appear in another one. */
function newKey(label: string, entityType: string | undefined, context: Context): string {
  const records = context.records(CustomFieldSchema);
  const all = [...records.list(), ...records.hidden().map(({ data }) => data)];
  const taken = new Set(all.filter((field) => field.entityType === entityType).map(({ key }) => key));
  const wanted = keyFromLabel(label) || "campo";
  let key = wanted;
  for (let count = 2; taken.has(key); count++) key = `${wanted}_${count}`;
  return key;
}

rule(CustomFieldService.method.createCustomField, ({ customField = {} }, context, generic) => {
  const field = check({ ...customField, id: undefined }, context);
  const { entityType, label = "" } = field;
  const last = context
    .records(CustomFieldSchema)
    .first({ match: { entityType }, orderBy: [{ fieldName: "position", direction: "DESC" }] });
  const position = field.position || (last?.position ?? 0) + 1;
  return generic({ customField: { ...field, key: newKey(label, entityType, context), position } });
});

const bearers: Readonly<Record<string, DescMessage>> = {
  person: PersonSchema,
  pedido: PedidoSchema,
  deal: MessageSchema,
  visitor: VisitorSchema,
  case: CaseSchema,
};

interface Renaming {
  entityType: string;
  key: string;
  names: Record<string, string>;
}

/** Renames an option in all records, which store its text. */
const renameOptions = inPieces(
  "customOptions",
  "Troca de nome de uma opção",
  (context, { entityType, key, names }: Renaming) =>
    (id) => {
      const records = context.records(bearers[entityType]!);
      const record = records.find(id) as { customFields?: Record<string, string> } | undefined;
      const value = record?.customFields?.[key];
      if (!value) return;
      const next = value.split(OPTION_SEPARATOR).map((text) => names[text] ?? text);
      const customFields = { ...record.customFields, [key]: next.join(OPTION_SEPARATOR) };
      records.update(id, { ...record, customFields }, { version: false });
    },
);

/** Finds renamed options: those replaced at the same place, if the number of options is unchanged. */
function renamedIn({ options: before = [] }: CustomFieldJson, { options: after = [] }: CustomFieldJson) {
  const pairs = before.length === after.length ? before.map((text, index) => [text, after[index]!] as const) : [];
  return pairs.filter(([old, name]) => old !== name && !after.includes(old) && !before.includes(name));
}

rule(CustomFieldService.method.updateCustomField, async ({ id, customField = {}, updateMask }, context, generic) => {
  const stored = context.records(CustomFieldSchema).get(id || customField.id || "");
  // Key and register cannot change, or stored values would be lost.
  const { key = "", entityType = "" } = stored;
  const { answer, rest } = context.transaction(() => {
    const answer = generic({
      id: stored.id,
      customField: check(
        { ...changed(CustomFieldSchema, stored, customField, updateMask), id: stored.id, key, entityType },
        context,
      ),
    });
    const renamed = hasOptions(stored) ? renamedIn(stored, answer.customField!) : [];
    if (!renamed.length) return { answer, rest: undefined };
    renameInSegments(context, entityType, `customFields.${key}`, new Map(renamed));
    const conditions = [{ fieldName: `customFields.${key}`, operator: "NOT_NULL" as const }];
    const found = context.records(bearers[entityType]!).iterate({ conditions }) as Iterable<{ id?: string }>;
    const ids = Array.from(found, (record) => record.id!);
    return { answer, rest: renameOptions(context, ids, { entityType, key, names: Object.fromEntries(renamed) }) };
  });
  await rest;
  return answer;
});
