/*
 * Checks that the right to see a kind of record also decides which of its files a user can list,
 * read and delete. The setup makes one company, an admin who creates the records and files, and a
 * cashier with a narrow group. The test then calls the routes as the cashier, and its expectations
 * rely on the order in which the owners were created.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { addOwnerFiles } from "./shared/ownerFiles.ts";

let shop: TestCompanies;
let ana: Context;
let cashier: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  // Nothing here covers payables or contracts, which makes them the refused cases.
  const keys = ["vendas.pedido.consulta", "vendas.pedido.altera", "financeiro.contas_receber.consulta"];
  const permissions = Object.fromEntries(keys.map((key) => [key, {}]));
  const { id: groupId } = ana.records(UserGroupSchema).create({ name: "Caixa", permissions });
  // groupId follows the spread so that it wins over one from memberOf.
  const orgs = { loja: { ...memberOf("loja", "sales"), groupId } };
  shop.system.users.create(
    { name: "Carla", email: "c@x.example", username: "carla", defaultOrgId: "loja", orgs },
    "carla",
  );
  cashier = shop.as("carla");
});
afterAll(() => shop.close());

it("opens the files of a record to whoever may see its kind, such as receivables and no wages", async () => {
  // Places 0 and 2, the payable and the contract, must stay hidden; 1 and 3 must be visible.
  const owners = [
    ["contas", ana.records(ContasSchema).create({ tipo: "pag", descricao: "Salário" }).id],
    ["contas", ana.records(ContasSchema).create({ tipo: "rec", descricao: "Venda" }).id],
    ["pedidos", ana.records(PedidoSchema).create({ tipo: "TIPO_CONTRACT" }).id],
    ["pedidos", ana.records(PedidoSchema).create({ tipo: "ped" }).id],
  ];
  // "AAAA" decodes to three bytes, enough to pass the check for empty or damaged content.
  const files = owners.flatMap(([resource, id]) =>
    addOwnerFiles(ana, { resource: resource!, id: id! }, [{ fileName: "a.txt", base64Content: "AAAA" }]),
  );
  const { fileList } = await shop.call<{ fileList: FileJson[] }>(cashier, "POST", "/filemanager/list", {});
  // Both sides are sorted, so the order of the list does not matter.
  expect(fileList.map(({ ownerId }) => ownerId).toSorted()).toEqual([owners[1]![1], owners[3]![1]].toSorted());
  const read = files.map(({ id }) => outcome(shop.call(cashier, "GET", `/filemanager/${id}/record`)));
  expect((await Promise.all(read)).map((answer) => answer === "done")).toEqual([false, true, false, true]);
  // The cashier may change orders, yet must not delete the file of a contract, which is kept under
  // the same resource.
  expect(await outcome(shop.call(cashier, "DELETE", `/filemanager/${files[2]!.id}`))).not.toBe("done");
});
