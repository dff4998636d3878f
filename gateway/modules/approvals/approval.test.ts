import "../../core/zone.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { UserSchema } from "#schema/user/user_pb.js";
import { approvalKinds, defineApproval, demandApproval } from "./shared/approvals.ts";
import { Context } from "../../core/context.ts";
import { unreadOf } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import "./approval.rules.ts";

const type = "vendas.pedido.desconto_pedido";
const usual = approvalKinds.get(type)!;
const folder = mkdtempSync(join(tmpdir(), "orbiva-approval-"));
const store = new Store(folder);
const { findRoute } = await import("../../core/routes.ts");
let seller: Context, colleague: Context, boss: Context;

async function call<T>(context: Context, verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, context)) as T;
}
const ask = async (context: Context, approval: ApprovalJson) =>
  (
    await call<{ approval: ApprovalJson }>(context, "POST", "/approvals", {
      approval: { type, text: "Desconto?", ...approval },
    })
  ).approval;
const decide = async (context: Context, id: string, approved: boolean, note = "") =>
  (await call<{ approval: ApprovalJson }>(context, "POST", `/approvals/${id}/decide`, { id, approved, note })).approval;
const list = async (context: Context, query: object = {}) =>
  (await call<{ approvalList: ApprovalJson[] }>(context, "POST", "/approvals/list", query)).approvalList.map(
    ({ id }) => id,
  );
const demand = (recordId: string, percentual: number) => () =>
  demandApproval(seller, { type, recordId, reason: "Desconto acima do limite", scope: { percentual, limite: 5 } });

beforeAll(() => {
  const setUp = new Context(store, { orgId: "loja" });
  const join = (name: string, permissions: Record<string, object>) => {
    const { id: groupId } = setUp.records(UserGroupSchema).create({ name, permissions });
    const orgs = { loja: { orgId: "loja", groupId, status: "USER_STATUS_ACTIVE" as const } };
    const user = setUp.records(UserSchema, "").create({ name, email: `${name}@loja.example`, username: name, orgs });
    return new Context(store, { user, orgId: "loja" });
  };
  seller = join("Bruno", {});
  colleague = join("Caio", {});
  boss = join("Helena", { [type]: {} });
  defineApproval({ type, describe: (id) => ({ recordLabel: `Pedido ${id}`, recordRoute: `/pedidos/${id}` }) });
});

afterAll(() => {
  defineApproval(usual);
  store.close();
  rmSync(folder, { recursive: true });
});

describe("consent", () => {
  it("lets the refused operation pass for its user, record and percentage, until it runs out", async () => {
    expect(demand("12", 10)).toThrow(
      expect.objectContaining({
        status: 403,
        details: [
          {
            reason: "Desconto acima do limite",
            metadata: { type, recordId: "12", recordLabel: "Pedido 12", scope: '{"percentual":10,"limite":5}' },
          },
        ],
      }),
    );
    const request = await ask(seller, { recordId: "12", recordLabel: "Pedido 99", scope: { percentual: 10 } });
    expect(request).toMatchObject({
      recordLabel: "Pedido 12",
      userName: "Bruno",
      status: "STATUS_PENDING",
      mayDecide: false,
    });
    expect(demand("12", 10)).toThrow();

    expect(await decide(boss, request.id!, true, " Cliente antigo ")).toMatchObject({
      approverName: "Helena",
      decisionNote: "Cliente antigo",
    });
    expect(demand("12", 10)).not.toThrow();
    expect(demand("12", 11)).toThrow();
    expect(demand("13", 10)).toThrow();
    vi.useFakeTimers({ now: Date.now() + 2 * 60 * 60 * 1000 });
    expect(demand("12", 10)).toThrow();
    vi.useRealTimers();
  });

  it("is for those with the permission, once, and in time", async () => {
    const { id, text } = await ask(seller, { recordId: "20" });
    // What is agreed to stands before what he says of it.
    expect(text).toBe('Liberar desconto e preço fora do limite: "Desconto?"');
    await expect(decide(seller, id!, true)).rejects.toThrow("não pode dar");
    vi.useFakeTimers({ now: Date.now() + 2 * 60 * 60 * 1000 });
    await expect(decide(boss, id!, true)).rejects.toThrow("prazo");
    vi.useRealTimers();
    await decide(boss, id!, false);
    await expect(decide(boss, id!, true)).rejects.toThrow("Helena já decidiu");
    expect(demand("20", 0)).toThrow();
    await expect(ask(seller, { type: "vendas.pedido.outro" })).rejects.toThrow("não conhece");
  });

  it("is asked for once as long as nothing changes, and never for less than is wanted", async () => {
    const scope = { percentual: 10 };
    expect(demand("30", 10)).toThrow();
    const first = await ask(seller, { recordId: "30", scope });
    expect((await ask(seller, { recordId: "30", scope })).id).toBe(first.id);
    expect(demand("30", 40)).toThrow();
    const second = await ask(seller, { recordId: "30", scope });
    await expect(decide(boss, first.id!, true)).rejects.toThrow("não encontrado");
    expect(await list(boss, { recordId: "30", type })).toEqual([second.id]);
  });

  it("covers what was refused, whatever the request says", async () => {
    expect(demand("31", 10)).toThrow();
    const request = await ask(seller, { recordId: "31", text: "Só 1%", scope: { percentual: 95, valor: 1e6 } });
    expect([request.text, request.scope]).toEqual(["Desconto acima do limite", { percentual: 10, limite: 5 }]);
    await decide(boss, request.id!, true);
    expect(demand("31", 10)).not.toThrow();
    expect(demand("31", 11)).toThrow();
    // Without a refused call there is nothing to approve.
    const other = await ask(seller, { recordId: "32", scope: { percentual: 95 } });
    expect(other.scope).toEqual({});
  });

  it("shows requests to those who asked and those who decide, pending ones first", async () => {
    const pending = await ask(seller, { recordId: "40" });
    const later = await ask(seller, { recordId: "41" });
    await decide(boss, later.id!, false);
    expect((await list(boss)).indexOf(pending.id)).toBeLessThan((await list(boss)).indexOf(later.id));
    expect(await list(seller, { filter: { limit: 1 } })).toHaveLength(1);
    expect(await list(colleague)).toEqual([]);
    expect(await list(colleague, { recordId: "40" })).toEqual([]);
    await expect(call(colleague, "GET", `/approvals/${pending.id}`)).rejects.toThrow("não encontrado");
  });
});

it("calls nobody any more for what was decided", async () => {
  const { id = "" } = await ask(seller, { recordId: "told" });
  const before = unreadOf(boss, boss.user.id!);
  await decide(boss, id, true);
  expect(unreadOf(boss, boss.user.id!)).toBe(before - 1);
});
