import { expect, it } from "vitest";
import { explainChanges, type FieldChange } from "./changes";

const captions: Record<string, string> = {
  contacts: "Contatos",
  phone: "Telefone",
  tags: "Tags",
  ies: "IE",
  name: "Nome",
};
const explained = (...changes: FieldChange[]) =>
  explainChanges(changes, (field) => captions[field] ?? field).map(({ field, old, new: next }) => [field, old, next]);

it("names what changed inside a list, wherever the row stands", () => {
  const [ana, bia] = [
    { id: "1", name: "Ana", phone: "1" },
    { id: "2", name: "Bia", phone: "2" },
  ];
  expect(explained({ field: "contacts", old: [ana, bia], new: [bia, { ...ana, phone: "3" }] })).toEqual([
    ["Contatos › Ana › Telefone", "1", "3"],
  ]);
  expect(explained({ field: "contacts", old: [ana], new: [] })).toEqual([
    ["Contatos › Ana › Nome", "Ana", undefined],
    ["Contatos › Ana › Telefone", "1", undefined],
  ]);
});

it("leaves out what has no caption, inside lists too", () => {
  const named = (field: string) => ({ rows: "Itens", price: "Preço" })[field] ?? "";
  const changes = [
    { field: "revision", old: 1, new: 2 },
    { field: "rows", old: [{ id: "1", price: 1, row: 1 }], new: [{ id: "1", price: 2, row: 2 }] },
  ];
  expect(explainChanges(changes, named)).toEqual([{ field: "Itens › Preço", old: 1, new: 2 }]);
});

it.each<[string, FieldChange[], unknown[][]]>([
  [
    "what a new record leaves empty",
    [
      { field: "obs", new: "" },
      { field: "ies", new: {} },
      { field: "off", new: false },
    ],
    [],
  ],
  ["what only looks different", [{ field: "contacts", old: [], new: [] }], []],
  [
    "a record's number beside its name",
    [
      { field: "grupoId", old: "a", new: "b" },
      { field: "grupoNome", old: "A", new: "B" },
    ],
    [["grupoNome", "A", "B"]],
  ],
])("leaves out %s", (_, changes, rows) => expect(explained(...changes)).toEqual(rows));

it("writes tags and plain lists as one value, and a switch that goes off", () => {
  expect(
    explained(
      {
        field: "tags",
        old: [{ value: "VIP", color: "#fff" }],
        new: [
          { value: "VIP", color: "#fff" },
          { value: "NOVO", color: "" },
        ],
      },
      { field: "ies", old: { MG: "1" }, new: { MG: "1", SP: "2" } },
      { field: "ativo", old: true, new: false },
    ),
  ).toEqual([
    ["Tags", ["VIP"], ["VIP", "NOVO"]],
    ["IE › SP", undefined, "2"],
    ["ativo", true, false],
  ]);
});
