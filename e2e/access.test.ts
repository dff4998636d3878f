// How people get in: each journey starts at an address that a visitor has.
import assert from "node:assert/strict";
import { test } from "vitest";
import type { BrowserContext, Page } from "playwright-core";
import type { SetupTotpResponseJson } from "#schema/user/security_pb.js";
import { currentStep, totpCode } from "../gateway/modules/identity/shared/totp.ts";
import { desktop, passAsPerson, password, phone, user, useSystem } from "./system.ts";

const system = useSystem();
const bruno = "bruno@serraazul.example";

const inside = (page: Page) => page.getByRole("button", { name: /^Sua conta/ }).waitFor();

async function typeSignIn(page: Page, name: string, secret: string) {
  await page.getByRole("textbox", { name: "E-mail" }).fill(name);
  await page.getByLabel("Senha", { exact: true }).fill(secret);
  await page.keyboard.press("Enter");
}

/** The newest message, on the page that shows what a real server would have sent. */
async function openMail(context: BrowserContext, subject: string) {
  const page = await context.newPage();
  await page.goto(`${system.url}/caixa-de-saida`);
  const mail = page.getByRole("article").first();
  assert.equal(await mail.getByRole("heading").innerText(), subject);
  return { page, mail };
}

const codeIn = async (context: BrowserContext, subject: string) =>
  (await openMail(context, subject)).mail.locator(".code").innerText();

const openProfile = (page: Page) => page.goto(`${system.url}/perfil`);

test("a new customer signs up on a phone, confirms the e-mail and stands in the own company", async () => {
  const page = await system.open("/login", phone);
  await page.getByRole("link", { name: "Criar conta" }).tap();
  await page.getByLabel("Seu nome").fill("Dora Silva");
  await page.getByLabel("E-mail").fill("dora@bolos.example");
  await page.getByLabel("WhatsApp").fill("81987654321");
  await page.getByLabel("Crie uma senha").fill("Segura1");
  await page.keyboard.press("Enter");
  await page.getByText("A senha precisa ter: mínimo de 8 caracteres.").waitFor();
  await page.getByLabel("Crie uma senha").fill("Segura12");
  await page.keyboard.press("Enter");

  await page.getByLabel(/^CNPJ/).pressSequentially("45723174000110");
  await page.getByText("Avenida Marquês de Olinda").waitFor();
  await page.getByLabel("Ramo de atividade").tap();
  await page.getByRole("option", { name: "Padaria e confeitaria" }).tap();
  await page.getByRole("button", { name: "Continuar" }).tap();

  await page.getByLabel(/^Quantas pessoas/).tap();
  await page.getByRole("option", { name: "Só eu" }).tap();
  await page.getByLabel(/^O que você espera/).fill("Organizar as encomendas");
  // Beside other work they take longer to make than the page waits for its answer.
  await page.getByLabel("Começar com dados de exemplo").uncheck();
  await page.getByLabel("Li e aceito").check();
  await page.getByRole("button", { name: "Criar conta" }).tap();
  await page.getByText("Complete a verificação de segurança para continuar").waitFor();
  await passAsPerson(page);
  await page.getByRole("button", { name: "Criar conta" }).tap();
  await page.waitForURL("**/confirmacao?username=dora@bolos.example");

  const { page: opened, mail } = await openMail(page.context(), "Confirme seu e-mail");
  await mail.getByRole("link", { name: "Confirmar e-mail" }).tap();
  await opened.getByRole("button", { name: "Confirmar" }).tap();
  await opened.getByText("Olá, Dora").waitFor();
  assert.equal(new URL(opened.url()).search, "");
});

test("a forgotten password is replaced through the mailbox, and the new one opens the system at once", async () => {
  const page = await system.open("/login");
  await page.getByRole("textbox", { name: "E-mail" }).fill("camila@serraazul.example");
  await page.getByRole("link", { name: "Esqueci a senha" }).click();
  await page.getByRole("button", { name: "Enviar link" }).click();
  await page.getByRole("heading", { name: "Confira seu e-mail" }).waitFor();
  const { page: opened, mail } = await openMail(page.context(), "Crie uma nova senha");
  await mail.getByRole("link", { name: "Criar nova senha" }).click();
  await opened.getByLabel("Nova senha", { exact: true }).fill("Outra-2027");
  await opened.getByLabel("Repita a nova senha").fill("Outra-2028");
  await opened.keyboard.press("Enter");
  await opened.getByText("As senhas não conferem").waitFor();
  await opened.getByLabel("Repita a nova senha").fill("Outra-2027");
  await opened.keyboard.press("Enter");
  await inside(opened);
});

test("a new tab goes on with the session and the company of the open one, until somebody signs out", async () => {
  const page = await system.signIn();
  const openTab = async (path: string) => {
    const tab = await page.context().newPage();
    await tab.goto(`${system.url}${path}`);
    return tab;
  };
  const tab = await openTab("/tags");
  await inside(tab);
  assert.equal(new URL(tab.url()).pathname, "/tags");
  const orgOf = (one: Page) => one.evaluate(() => JSON.parse(sessionStorage.getItem("currentOrg")!).id);
  assert.equal(await orgOf(tab), await orgOf(page));

  await tab.getByRole("button", { name: /^Sua conta/ }).click();
  await tab.getByRole("menuitem", { name: "Sair" }).click();
  await tab.getByLabel("Senha", { exact: true }).waitFor();
  await (await openTab("/tags")).getByLabel("Senha", { exact: true }).waitFor();
});

test("after three mistakes the page asks for a person", async () => {
  const page = await system.open("/login");
  for (let i = 0; i < 3; i++) {
    await typeSignIn(page, bruno, `errada${i}`);
    await page.getByText("E-mail ou senha incorretos.").waitFor();
  }
  await typeSignIn(page, bruno, password);
  await passAsPerson(page);
  await page.getByRole("button", { name: "Entrar", exact: true }).click();
  await inside(page);
});

test("a device that must be authorised waits until the administrator agrees", async () => {
  const admin = await system.signIn();
  const call = (path: string, body: object) =>
    admin.evaluate(
      async ([address, content]) => {
        const { token } = JSON.parse(sessionStorage.getItem("infoLogin")!);
        const headers = { Token: token, "Grpc-Metadata-tenant": "serra-azul" };
        return (await fetch(`/api${address}`, { method: "POST", headers, body: content })).json();
      },
      [path, JSON.stringify(body)] as const,
    );
  const [{ id: userId }] = (await call("/users/list", { email: bruno })).userList;
  await call("/users/security/authorized-device", { userId, enabled: true });

  const page = await system.open("/login");
  await typeSignIn(page, bruno, password);
  await page.getByRole("heading", { name: "Aguardando autorização" }).waitFor();
  await page.reload();
  await page.getByRole("heading", { name: "Aguardando autorização" }).waitFor();
  await admin.getByRole("status").getByText("Dispositivo aguarda autorização").waitFor();
  const { devices } = await call("/users/devices/list", { userId });
  const waiting = devices.find(({ trusted }: { trusted?: boolean }) => !trusted);
  await call("/users/devices/authorize", { userId, deviceId: waiting.id });
  await page.getByText("Dispositivo autorizado. Entre com sua senha.").waitFor();
  assert.equal(await page.getByRole("textbox", { name: "E-mail" }).inputValue(), bruno);
  await page.keyboard.type(password);
  await page.keyboard.press("Enter");
  await inside(page);
  await call("/users/security/authorized-device", { userId, enabled: false });
});

test("a new device needs a code, by e-mail and then from the authenticator app; a known one does not", async () => {
  const page = await system.signIn();
  await openProfile(page);
  await page.getByLabel("Confirmar dispositivos novos com um código por e-mail").click();
  await page.getByText("Verificação em duas etapas ativada.").waitFor();

  const second = await system.open("/login");
  await typeSignIn(second, user, password);
  await second.getByRole("heading", { name: "Confirme que é você" }).waitFor();
  await second.keyboard.type("000000");
  await second.keyboard.press("Enter");
  await second.getByText(/^Código incorreto/).waitFor();
  await second.getByLabel("Código", { exact: true }).fill(await codeIn(second.context(), "Seu código de entrada"));
  await second.keyboard.press("Enter");
  await inside(second);
  await second.evaluate(() => sessionStorage.clear());
  await second.goto(`${system.url}/login`);
  await typeSignIn(second, user, password);
  await inside(second);

  const enrolment = page.waitForResponse("**/users/security/totp/setup");
  await page.getByLabel("Confirmar dispositivos novos com um aplicativo autenticador").click();
  const { secret = "" } = (await (await enrolment).json()) as SetupTotpResponseJson;
  await page.getByRole("img", { name: "Código QR" }).waitFor();
  await page
    .getByRole("dialog")
    .getByRole("textbox")
    .fill(totpCode(secret, currentStep() - 1));
  await page.keyboard.press("Enter");
  await page.getByText("Aplicativo autenticador ativado.").waitFor();

  const third = await system.open("/login");
  await typeSignIn(third, user, password);
  await third.getByText("código que o seu aplicativo autenticador mostra").waitFor();
  await third.keyboard.type(totpCode(secret, currentStep()));
  await third.keyboard.press("Enter");
  await inside(third);
});

test("a passkey opens the system without a word, until somebody cancels or removes it", async () => {
  const page = await system.signIn({ ...desktop, user: bruno });
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("WebAuthn.enable");
  const { authenticatorId } = await devtools.send("WebAuthn.addVirtualAuthenticator", {
    options: {
      protocol: "ctap2",
      transport: "internal",
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      automaticPresenceSimulation: true,
    },
  });
  await openProfile(page);
  await page.getByLabel(/^Entrar com a digital/).click();
  await page.getByText("Entrada pela digital ativada neste aparelho.").waitFor();

  await page.evaluate(() => sessionStorage.clear());
  await page.goto(`${system.url}/login`);
  await inside(page);

  // The device does not recognise the person: he types, and reads no complaint.
  await devtools.send("WebAuthn.setUserVerified", { authenticatorId, isUserVerified: false });
  await page.evaluate(() => sessionStorage.clear());
  await page.goto(`${system.url}/login`);
  await page.waitForFunction(() => document.activeElement?.getAttribute("name") === "password");
  assert.equal(await page.getByRole("alert").count(), 0);
  assert.equal(await page.getByRole("textbox", { name: "E-mail" }).inputValue(), bruno);
  await devtools.send("WebAuthn.setUserVerified", { authenticatorId, isUserVerified: true });
  await page.getByRole("button", { name: "Entrar com a digital" }).click();
  await inside(page);
});

test("an outside provider's answer reaches the page that asked, and no other", async () => {
  const page = await system.open("/login", desktop);
  const answer = page.evaluate(
    () =>
      new Promise((resolve) =>
        addEventListener("message", ({ data }) => "code" in data && resolve(data), { once: false }),
      ),
  );
  await page.evaluate(() => void window.open("/oauth/callback?provider=agenda&code=c1&state=s1"));
  assert.deepEqual(await answer, { provider: "agenda", code: "c1", state: "s1", error: "" });
  const alone = await system.open("/oauth/callback?error=access_denied&state=s1");
  await alone.getByText("A autorização foi recusada").waitFor();
});
