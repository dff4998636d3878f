import { expect, it } from "vitest";
import { typedPrice, type PriceField } from "./agreementModel";

const row = { serviceName: "Consulta", amount: 120, commission: 100 };
it.each<[string, PriceField, string, object]>([
  ["a price as people write it", "amount", "150,50", { value: 150.5 }],
  ["nothing as free", "amount", " ", { value: 0 }],
  ["a free service that passes something on", "amount", "0", { value: 0 }],
  ["no share above the price", "commission", "130", { refusal: "O repasse de Consulta não pode ser maior que o valor." }],
  ["no price below the share", "amount", "99,99", { refusal: "O repasse de Consulta não pode ser maior que o valor." }],
  ["no negative price", "amount", "-1", { refusal: "O valor não pode ser negativo." }],
  ["no words", "amount", "muito", { refusal: "Escreva o valor em números, como 80,50." }],
])("takes %s", (_what, field, text, expected) => expect(typedPrice(row, field, text)).toEqual(expected));
