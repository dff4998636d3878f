import { expect, it } from "vitest";
import { additionNotice, toListed, withNew } from "./bulkChange";

it("takes each record once, and says so", () => {
  const known = toListed([{ id: "a", nome: "A" }]);
  const { list, ...counts } = withNew(
    known,
    toListed([{ id: "a" }, { id: "b", codigo: "2", nome: "B" }, { id: "b" }, { id: "c" }, {}, null]),
  );
  expect(list).toEqual([
    { id: "a", codigo: "", nome: "A" },
    { id: "b", codigo: "2", nome: "B" },
    { id: "c", codigo: "", nome: "c" },
  ]);
  expect(counts).toEqual({ adicionados: 2, ignorados: 2, totalRecebido: 4 });
  const notice = additionNotice({ one: "produto", many: "produtos" }, { adicionados: 2, ignorados: 1 });
  expect(notice?.message).toBe("2 produtos adicionados. 1 ignorado por já estar na lista");
});
