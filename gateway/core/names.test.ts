/*
 * Checks that names copied into other records follow their source, against a real store with one
 * company. The first test goes through all registered `copies`, builds a source and a bearer for
 * each, then renames and hides the source and reads the bearer again. The second covers a row that
 * names a variation besides its product. Both share one set of test companies, so the ids of the
 * first contain the place in `copies` to keep the cases apart.
 */
import "./zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { limits } from "#schema/api/options_pb.js";
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { findPath } from "./filter.ts";
import { copies } from "./names.ts";
import { optionOf } from "./options.ts";
import { type JsonObject, readMessage } from "./protoJson.ts";
import { makeWholeCompanies, type TestCompanies } from "./testCompanies.ts";

let shop: TestCompanies;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
});
afterAll(() => shop.close());

/** A record that holds the value at the path, such as "itens[*].categoriaId". */
const holding = ([step = "", ...rest]: string[], value: unknown): JsonObject => {
  // Builds from the inside out: "itens[*].categoriaId" with "x" gives { itens: [{ categoriaId: "x"
  // }] }. A last step that ends in "Ids" gets a list.
  const inner = rest.length ? holding(rest, value) : step.endsWith("Ids") ? [value] : value;
  return { [step.replace("[*]", "")]: step.endsWith("[*]") ? [inner] : inner } as JsonObject;
};

it("passes a new name on to all who bear it, and empties what would name a deleted record", () => {
  const { store } = shop;
  const context = shop.as("loja.admin");
  // Collects what went wrong instead of stopping at the first, so that a failure names each copy
  // concerned.
  const old: string[] = [];
  for (const [place, { of, by, at, name, only = [], empties, endsWithIt }] of copies.entries()) {
    const [id, bearer] = [`named-${place}`, `bearer-${place}`];
    // The bearer must meet the conditions in `only`, or it would rightly be left out. Negated ones
    // name a value that it must not have, so they aren't filled in.
    const wanted = only.filter(({ not }) => !not).map(({ fieldName = "", value }) => [fieldName, value]);
    const data = readMessage(by, { id: bearer, ...holding(at.split("."), id), ...Object.fromEntries(wanted) });
    store.put(by.typeName, "loja", { id: bearer, data });
    // Gives fields with a lower limit the least that the schema accepts: at place 7, a minimum
    // length of 3 gives "007".
    const filled = of.fields.flatMap((field) => {
      const { min, minLength } = optionOf(field, limits) ?? {};
      if (min) return [[field.jsonName, min]];
      return minLength ? [[field.jsonName, `${place}`.padStart(minLength, "0")]] : [];
    });
    const named = { ...(readMessage(of, {}) as JsonObject), ...Object.fromEntries(filled) };
    const called = ["nome", "name"].find((member) => member in named)!;
    // Stored directly as a first version, with which the update below is compared to notice the
    // new name.
    store.put(
      of.typeName,
      "loja",
      { id, data: { ...named, id, [called]: `Antes ${place}` } },
      { action: "CREATE", author: { id: "", name: "" } },
    );
    context.records(of).update(id, { ...named, [called]: `Depois ${place}` } as never);
    const valueAt = (path: string) =>
      findPath(by, { fieldName: path }).read(store.get(by.typeName, "loja", bearer)!.data);
    // The name lies beside the reference, so only the last step of the path is exchanged.
    const nameAt = [...at.split(".").slice(0, -1), name].join(".");
    const what = `${of.typeName} in ${by.typeName} at ${at}`;
    if (name && !valueAt(nameAt).includes(`Depois ${place}`)) old.push(what);
    context.records(of).hide(id);
    // The id must be gone exactly when the copy `empties`; otherwise the reference outlives the
    // record.
    if (valueAt(at).includes(id) !== !empties) old.push(`${what}, deleted`);
    if (name && valueAt(nameAt).includes(`Depois ${place}`) !== !(empties || endsWithIt)) old.push(`${what}, its name`);
  }
  expect(old).toEqual([]);
});

it("leaves a chosen variation its own name when the product above it gets a new one", () => {
  const context = shop.as("loja.admin");
  const products = context.records(ProdutoSchema);
  const product = products.create({ nome: "Camiseta", un: "UN" });
  const items = [{ productId: product.id }, { productId: product.id, variationProductId: "P" }];
  const orders = context.records(PurchaseOrderSchema);
  const order = orders.create({
    status: "PURCHASE_ORDER_STATUS_ISSUED",
    items: items.map((item, place) => ({ ...item, productName: ["Camiseta", "Camiseta P"][place] })),
  });
  // Both rows refer to this product, but only the first takes the new name, since the second has
  // its variation filled.
  products.update(product.id!, { ...product, nome: "Camisa" });
  expect(orders.get(order.id!).items?.map(({ productName }) => productName)).toEqual(["Camisa", "Camiseta P"]);
});
