import assert from "node:assert/strict";
import { describe, it } from "vitest";
import { TagSchema, TagService } from "#schema/tag/tag_pb.js";
import { defineApproval, demandApproval } from "../gateway/modules/approvals/shared/approvals.ts";
import { rule } from "../gateway/core/rules.ts";
import { desktop, password, phone, user, useSystem } from "./system.ts";

// An operation that needs consent: here nobody deletes a tag on his own.
const type = "cadastros.tag.exclusao_liberada";
defineApproval({
  type,
  describe: (id, context) => ({ recordLabel: context.records(TagSchema).get(id).name, recordRoute: "/tags" }),
});
rule(TagService.method.delete, ({ id = "", hard }, context, generic) => {
  demandApproval(context, { type, recordId: id, reason: "Excluir tags precisa de liberação." });
  return generic({ id, hard });
});

const system = useSystem();
const seller = "bruno@serraazul.example";
const markup = '<IMG SRC=X ONERROR="ALERT(1)">';

async function call(verb: string, path: string, body?: object, headers: Record<string, string> = {}) {
  const init = {
    method: verb,
    headers: { "content-type": "application/json", ...headers },
    body: body && JSON.stringify(body),
  };
  const answer = await fetch(`${system.url}/api${path}`, init);
  assert.ok(answer.ok, `${verb} ${path}: ${answer.status}`);
  return answer.json();
}

/** The seller may work with tags; one of them carries markup in its name. */
async function prepare() {
  const { token, defaultOrgId } = await call("POST", "/users/login", { username: user, password });
  const session = { Token: token, "Grpc-Metadata-tenant": defaultOrgId };
  const { UserGroup } = await call("GET", "/user-groups/sales", undefined, session);
  for (const action of ["cria", "altera", "exclui"]) UserGroup.permissions[`cadastros.tag.${action}`] = {};
  await call("PUT", "/user-groups", { id: "sales", UserGroup }, session);
  await call("POST", "/tags", { tag: { name: markup, type: "PERSON" } }, session);
}

describe("a supervisor's consent", () => {
  it("lets the refused operation go through without a second click", async () => {
    await prepare();
    const page = await system.signIn({ ...desktop, user: seller, path: "/tags" });
    const row = page.getByRole("row").filter({ hasText: markup });
    const ask = async () => {
      await row.click();
      await page.getByRole("button", { name: "Excluir" }).click();
      await page.getByRole("button", { name: "Sim" }).click();
      await page.getByText("Pode liberar: ").waitFor();
      await page.getByRole("button", { name: "Pedir liberação" }).click();
      await page.getByText("Aguardando decisão").waitFor();
    };

    const supervisor = await system.signIn({ ...phone, path: "/liberacoes" });
    await ask();
    await supervisor.getByRole("row").filter({ hasText: markup }).tap();
    await supervisor.getByLabel("Observação").fill("Ainda em uso");
    await supervisor.getByRole("button", { name: "Recusar" }).tap();
    await page.getByText("“Ainda em uso”").waitFor();
    await page.getByRole("dialog").getByRole("button", { name: "Fechar" }).last().click();
    await row.waitFor();

    await supervisor.getByRole("button", { name: "Voltar" }).tap();
    await ask();
    await supervisor.getByRole("row").filter({ hasText: "Aguardando" }).tap();
    await supervisor.getByRole("button", { name: "Liberar", exact: true }).tap();
    await page.getByText("Excluído com sucesso!").waitFor();
    await row.waitFor({ state: "detached" });
  });
});
