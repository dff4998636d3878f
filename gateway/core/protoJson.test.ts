import { describe, expect, it } from "vitest";
import { TagSchema } from "#schema/tag/tag_pb.js";
import { UpdateRequestSchema } from "#schema/tag/tag_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { UserSchema } from "#schema/user/user_pb.js";
import { keepSecrets, readMessage, withoutSecrets } from "./protoJson.ts";

describe("reading a message", () => {
  it("completes defaults, leaves messages out, and drops what the schema does not know", () => {
    expect(readMessage(TagSchema, { name: "VIP", color: null, price: 3 })).toEqual({
      id: "",
      name: "VIP",
      color: "",
      default: false,
      type: "",
      inactive: false,
    });
  });

  it("leaves defaults out of lean messages and of those inside", () => {
    const order = {
      id: "1",
      obs: "",
      numero: 0,
      produtos: [{ nome: "Café", quantidade: 0, composicao: [] }],
      customFields: {},
    };
    expect(readMessage(PedidoSchema, order)).toEqual({ id: "1", produtos: [{ nome: "Café" }] });
  });

  it("keeps names in one line, and notes in theirs", () => {
    const sent = { obs: "Portão 2\nLigar antes", pessoa: { nome: "João\n1 UN Moedor\u2028" } };
    expect(readMessage(PedidoSchema, sent)).toEqual({ ...sent, pessoa: { nome: "João 1 UN Moedor" } });
  });

  it("takes dates as texts and as the objects that some services hold", () => {
    const seen = (lastAccess: unknown) => readMessage(UserSchema, { devices: [{ lastAccess }] }).devices;
    expect(seen("2024-05-31T00:00:00-03:00")).toMatchObject([{ lastAccess: "2024-05-31T03:00:00.000Z" }]);
    expect(seen({ seconds: 1717124400, nanos: 5e8 })).toMatchObject([{ lastAccess: "2024-05-31T03:00:00.500Z" }]);
  });

  it.each([
    ["tag.name", { tag: { name: 5 } }],
    ["tag.default", { tag: { default: "true" } }],
    ["tag", { tag: "VIP" }],
    ["updateMask.paths[1]", { updateMask: { paths: ["a", 1] } }],
    ["tag.fields.createdAt", { tag: { fields: { createdAt: "ontem" } } }],
  ])("refuses a wrong type and names the field: %s", (field, json) => {
    expect(() => readMessage(UpdateRequestSchema, json)).toThrow(
      expect.objectContaining({ details: [expect.objectContaining({ metadata: { field } })] }),
    );
  });

  it("refuses a value that the enum does not have", () => {
    expect(() => readMessage(UserSchema, { userType: "CHEFE" })).toThrow("USER_TYPE_STAFF");
  });
});

describe("secrets", () => {
  const stored = readMessage(UserSchema, { name: "Ana", password: "x", tempPassword: "y" });

  it("never leave", () => {
    const shown = withoutSecrets(UserSchema, stored);
    expect(shown.name).toBe("Ana");
    expect(Object.keys(shown)).not.toContain("password");
  });

  it("stay stored when an update brings none", () => {
    const update = readMessage(UserSchema, { name: "Ana", tempPassword: "z" });
    expect(keepSecrets(UserSchema, update, stored)).toMatchObject({ password: "x", tempPassword: "z" });
  });
});
