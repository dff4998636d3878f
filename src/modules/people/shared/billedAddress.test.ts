import { expect, it } from "vitest";
import { billedAddress } from "./billedAddress";
import { partyOf } from "./party";

const [house, mobile, other] = ["3138314455", "31999887766", "31988776655"];
it.each([
  ["the mobile beside that of the house", [{ phone: house }, { phone: mobile }], mobile],
  ["the first of two mobiles", [{ phone: mobile }, { phone: other }], mobile],
  ["no colleague's mobile", [{ phone: house }, { name: "João, entregas", phone: mobile }], house],
  ["who gets charges", [{ phone: mobile }, { name: "Financeiro", phone: house, receivesBilling: true }], house],
])("messages by phone reach %s", (_what, contacts, reached) => {
  expect(billedAddress(contacts, "phone")).toBe(reached);
  if (!contacts.some((one) => "receivesBilling" in one)) expect(partyOf({ contacts }).telefone).toBe(reached);
});
