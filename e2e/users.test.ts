// Who may do what: the administrator decides, and the people concerned feel it.
import assert from "node:assert/strict";
import { test } from "vitest";
import type { Page } from "playwright-core";
import { desktop, password, useSystem } from "./system.ts";

const system = useSystem();

/**
 * Loads the list anew, so it works from any page the administrator is on, and returns once the
 * heading shows that the right person is open.
 */
const openUser = async (page: Page, name: string) => {
  await page.goto(`${system.url}/usuarios`);
  await page.getByText(name).first().dblclick();
  await page.getByRole("heading", { name }).waitFor();
};

/** A call past the screens, with the session of the page. */
const call = (page: Page, path: string, body: object) =>
  page.evaluate(
    async ([address, content]) => {
      // This function runs inside the browser and sees nothing of the test around it. The session
      // comes from the page's own storage, so the call has the rights of whoever is signed in
      // there, in the company now chosen.
      const { token, currentOrg } = JSON.parse(sessionStorage.getItem("infoLogin")!);
      const headers = { Token: token, "Grpc-Metadata-tenant": currentOrg.id };
      const answer = await fetch(`/api${address}`, { method: "POST", headers, body: content });
      // The status is handed back and not checked, so that a test can expect a refusal.
      return { status: answer.status, body: await answer.json() };
    },
    [path, JSON.stringify(body)] as const,
  );

test("an invited person accepts, chooses a password, and may do what the group allows", async () => {
  const admin = await system.signIn({ ...desktop, path: "/usuarios" });
  await admin.getByRole("button", { name: "Incluir" }).click();
  await admin.getByRole("textbox", { name: "Nome" }).fill("Olívia Ramos");
  await admin.getByRole("textbox", { name: "E-mail" }).fill("olivia@casa.example");
  // Typed key by key, as a person would, so that the list of options reacts to the typing; fill
  // would set the text in one go.
  await admin.getByRole("combobox", { name: "Grupo" }).pressSequentially("Caixa");
  await admin.getByRole("option", { name: "Caixa" }).click();
  await admin.getByRole("button", { name: "Salvar" }).click();
  await admin.getByText("Convite enviado para olivia@casa.example").waitFor();

  // The invitation is read in the outbox page of the system, where the article is picked by the
  // address it went to.
  const page = await system.open("/caixa-de-saida");
  await page
    .getByRole("article")
    .filter({ hasText: "olivia@casa.example" })
    .getByRole("link", { name: "Ver o convite" })
    .click();
  await page.getByText("Empório Serra Azul").waitFor();
  await page.getByRole("button", { name: "Aceitar convite" }).click();
  await page.getByLabel("Nova senha", { exact: true }).fill("Olivia-2026");
  await page.getByLabel("Repita a nova senha").fill("Olivia-2026");
  await page.keyboard.press("Enter");
  // The account button shows that accepting has also signed the person in, which the calls below
  // need for their session.
  await page.getByRole("button", { name: /^Sua conta/ }).waitFor();

  // The menu hides the page, its address refuses it, and the API refuses a list of the same kind.
  // The tags in between must answer 200, or a session without any rights would pass as well.
  assert.equal(await page.getByRole("link", { name: "Usuários" }).count(), 0);
  await page.goto(`${system.url}/usuarios`);
  await page.getByText("Você não tem permissão para ver esta página.").waitFor();
  assert.equal((await call(page, "/tags/list", {})).status, 200);
  const refused = await call(page, "/user-groups/list", {});
  assert.deepEqual([refused.status, refused.body.code], [403, "PERMISSION_DENIED"]);
});

test("a new group is saved with its first member, and its permissions count at once", async () => {
  const admin = await system.signIn({ ...desktop, path: "/grupos" });
  // Signed in before the group exists, so the new permissions must reach a session that is already
  // running.
  const bruno = await system.signIn({ ...desktop, user: "bruno@serraazul.example" });
  // The starting point: without this 200, the 403 further down could have another cause.
  assert.equal((await call(bruno, "/tags/list", {})).status, 200);

  await admin.getByRole("button", { name: "Incluir" }).click();
  await admin.getByRole("textbox", { name: "Nome" }).fill("Recepção");
  // The right to change brings the right to consult with it, which the check after this reads.
  await admin.getByRole("group", { name: "Pessoas", exact: true }).getByLabel("Alterar").check();
  assert.equal(
    await admin.getByRole("group", { name: "Pessoas", exact: true }).getByLabel("Consultar").isChecked(),
    true,
  );
  await admin.getByRole("tab", { name: "Usuários (0)" }).click();
  await admin.getByRole("combobox", { name: "Adicionar usuário" }).pressSequentially("Bruno");
  await admin.getByRole("option", { name: "Bruno Cardoso" }).click();
  // Nobody has pressed the save button yet. Adding the member has to save the group as well, which
  // the refusal just below confirms.
  await admin.getByText("Bruno Cardoso agora faz parte do grupo").waitFor();
  await admin.getByRole("tab", { name: "Usuários (1)" }).waitFor();
  assert.equal((await call(bruno, "/tags/list", {})).status, 403);

  await admin.getByRole("tab", { name: "Horário de acesso" }).click();
  await admin.getByRole("button", { name: "Editar" }).click();
  await admin.getByLabel("Limitar o horário de acesso").check();
  // Limiting the hours and clearing the grid leaves no free hour at all, and the page must say so.
  await admin.getByRole("button", { name: "Limpar" }).click();
  await admin.getByText("Sem nenhum horário liberado").waitFor();
  const cell = (name: string) => admin.getByRole("gridcell", { name });
  // A drag over two half hours, 08:00 to 09:00. The hint is awaited with the button still down,
  // and releasing it makes the choice final.
  await cell("Segunda, 08:00–08:30").hover();
  await admin.mouse.down();
  await cell("Segunda, 08:30–09:00").hover();
  await admin.getByText("Liberar 08:00–09:00").waitFor();
  await admin.mouse.up();
  await admin.getByText("8–9", { exact: true }).waitFor();
  // Cleared once more before saving. Had the hour stayed free, a run on a Monday between 8 and 9
  // would let the member in and the last check would fail.
  await admin.getByRole("button", { name: "Limpar" }).click();
  await admin.getByRole("button", { name: "Salvar" }).click();
  await admin.getByText("Registro salvo com sucesso!").waitFor();

  // Nobody of the group may be here now, and the page says so.
  await bruno.getByText("Este não é o seu horário de acesso a esta empresa.").waitFor();
});

test("whoever is made inactive is out at once, and comes back when active again", async () => {
  const admin = await system.signIn();
  // This page stays open and is not touched again. The notice that access is blocked must appear
  // on it without a reload.
  const camila = await system.signIn({ ...desktop, user: "camila@serraazul.example" });
  await openUser(admin, "Camila Nogueira");
  await admin.getByRole("button", { name: "Ações", exact: true }).click();
  await admin.getByRole("menuitem", { name: "Inativar" }).click();
  await admin.getByRole("button", { name: "Sim" }).click();
  await admin.getByText("Status do usuário alterado para INATIVO com sucesso").waitFor();
  await camila.getByText("Seu acesso a esta empresa está bloqueado.").waitFor();

  await admin.getByRole("button", { name: "Ações", exact: true }).click();
  // exact is needed, because a loose match for "Ativar" would also find "Inativar".
  await admin.getByRole("menuitem", { name: "Ativar", exact: true }).click();
  await admin.getByRole("button", { name: "Sim" }).click();
  // The words before ATIVO keep this from matching the earlier message, which says "para INATIVO".
  await admin.getByText("Status do usuário alterado para ATIVO com sucesso").waitFor();
  // Signing in again is the check itself: it shows that the account can get in once more.
  await system.signIn({ ...desktop, user: "camila@serraazul.example" });
});

test("an administrator sets a password that serves for one sign-in, and stays himself", async () => {
  const admin = await system.signIn();
  await openUser(admin, "Elisa Prado");
  await admin.getByRole("button", { name: "Ações", exact: true }).click();
  await admin.getByRole("menuitem", { name: "Perfil e senha" }).click();
  const profile = admin.getByRole("dialog");
  await profile.getByRole("button", { name: "Alterar senha" }).click();
  // The administrator confirms with his own password, not with that of the person whose password
  // is being set.
  await profile.getByLabel("A sua senha").fill(password);
  await profile.getByLabel("Nova senha", { exact: true }).fill("Provisoria1");
  await profile.getByLabel("Repita a nova senha").fill("Provisoria1");
  await profile.getByRole("button", { name: "Salvar nova senha" }).click();
  await admin.getByText("Senha alterada com sucesso").waitFor();
  // The password has its own button, and this one saves the profile. Without exact it could also
  // match "Salvar nova senha".
  await profile.getByRole("button", { name: "Salvar", exact: true }).click();
  await admin.getByText("Perfil atualizado com sucesso!").waitFor();
  // The administrator's own account must still be the one signed in after saving someone else's
  // profile. assert.match needs a string, so a missing label becomes an empty one and fails.
  assert.match(
    (await admin.getByRole("button", { name: /^Sua conta/ }).getAttribute("aria-label")) ?? "",
    /Helena Martins|^Sua conta$/,
  );

  // A page of its own with no session, so the new password is tried while the administrator stays
  // signed in. It is accepted, but leads to the choice of another password.
  const elisa = await system.open("/login");
  await elisa.getByRole("textbox", { name: "E-mail" }).fill("elisa@serraazul.example");
  await elisa.getByLabel("Senha", { exact: true }).fill("Provisoria1");
  await elisa.keyboard.press("Enter");
  await elisa.getByRole("heading", { name: "Nova senha" }).waitFor();
});
