import { expect, it, vi } from "vitest";
import type { PartnershipProfessionalJson } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { httpClient } from "@/core/services/http";
import { makeAgreementModel, typedPrice, type PriceField } from "./agreementModel";

const row = { serviceName: "Consulta", amount: 120, commission: 100 };
it.each<[string, PriceField, string, object]>([
  ["a price as people write it", "amount", "150,50", { value: 150.5 }],
  ["nothing as free", "amount", " ", { value: 0 }],
  ["a free service that passes something on", "amount", "0", { value: 0 }],
  [
    "no share above the price",
    "commission",
    "130",
    { refusal: "O repasse de Consulta não pode ser maior que o valor." },
  ],
  ["no price below the share", "amount", "99,99", { refusal: "O repasse de Consulta não pode ser maior que o valor." }],
  ["no negative price", "amount", "-1", { refusal: "O valor não pode ser negativo." }],
  ["no words", "amount", "muito", { refusal: "Escreva o valor em números, como 80,50." }],
])("takes %s", (_what, field, text, expected) => expect(typedPrice(row, field, text)).toEqual(expected));

it("keeps a price whose answer is still on its way when the next one is typed", async () => {
  let stored: PartnershipProfessionalJson = { id: "p", partnershipId: "a" };
  vi.spyOn(httpClient, "request").mockImplementation(async ({ method, data }) => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    if (method === "PUT")
      stored = JSON.parse(
        JSON.stringify((data as { partnershipProfessional: PartnershipProfessionalJson }).partnershipProfessional),
      ) as PartnershipProfessionalJson;
    return { data: { partnershipProfessional: { ...stored } }, headers: {} } as never;
  });
  const model = makeAgreementModel("a");
  await Promise.all(
    ["consulta", "exame"].map((serviceId, place) =>
      model.oneByOne(() => model.salvaPreco("p", { serviceId }, "amount", 40 + place)),
    ),
  );
  expect(stored.prices?.map(({ serviceId, amount }) => [serviceId, amount])).toEqual([
    ["consulta", 40],
    ["exame", 41],
  ]);
});
