import { expect, it } from "vitest";
import { byCustomer } from "./notes";

it("one note stands for the sales of one customer, and names of people without a document don't join them", () => {
  const sale = (numero: number, pessoa: object) => ({ numero, pessoa });
  const sales = [
    sale(1, { id: "a", nome: "Ana", cpfCnpj: "529.982.247-25" }),
    sale(2, { id: "b", nome: "Bia" }),
    sale(3, { nome: "Ana", cpfCnpj: "52998224725" }),
    sale(4, { id: "c", nome: "Bia" }),
  ];
  expect(byCustomer(sales).map((own) => own.map(({ numero }) => numero))).toEqual([[1, 3], [2], [4]]);
});
