import { expect, it } from "vitest";
import { readLead } from "./readLead.ts";

it.each([
  [
    "a form",
    { id: 7, nome: "Bia", email: "bia@x.example", telefone: "(31) 98888-7777", mensagem: "Quero preço" },
    { id: "", message: "Quero preço" },
  ],
  [
    "lists of answers",
    {
      entry: [
        {
          changes: [
            {
              value: {
                leadgen_id: "7",
                field_data: [
                  { name: "full_name", values: ["Bia"] },
                  { name: "email", values: ["bia@x.example"] },
                ],
              },
            },
          ],
        },
      ],
    },
    { id: "7" },
  ],
  [
    "columns",
    {
      lead_id: "7",
      campaign_name: "Natal",
      user_column_data: [
        { column_id: "FULL_NAME", string_value: "Bia" },
        { column_id: "EMAIL", string_value: "bia@x.example" },
      ],
    },
    { id: "7", campaign: "Natal" },
  ],
])("reads %s", (_, body, more) => {
  expect(readLead(body)).toMatchObject({ name: "Bia", email: "bia@x.example", ...more });
});

it("takes no id that has lost its last digits", () => {
  expect(readLead(JSON.parse('{"leadgen_id": 17841400000000001, "nome": "Bia"}')).id).toBe("");
});
