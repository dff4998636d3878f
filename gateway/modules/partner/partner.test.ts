/*
 * Drives the accountant's side of the API through whole calls, from invitation and access to
 * figures, requests and login. Calls are made as staff of a company, as a visitor without a
 * session, or as a partner context built from a login token, and links and codes are read from the
 * mails sent. One world serves all tests and is not reset between them, so their order matters:
 * later tests log in with accounts that earlier ones registered, and rely on who follows which
 * company by then.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import type { HistoricoContadorResponseJson, SugestaoContadorResponseJson } from "#schema/parceiro/empresa_pb.js";
import {
  ParceiroService,
  type ClienteJson,
  type ListContadoresClientesResponseJson,
  type ListConvitesResponseJson,
  type LoginResponseJson,
  type UsoResponseJson,
  type VisaoGeralResponseJson,
} from "#schema/parceiro/parceiro_pb.js";
import { SpedFiscalSchema } from "#schema/spedfiscal/spedfiscal_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { addMonths } from "../../../src/core/money/dueDates.ts";
import { calendarDay } from "../../../src/core/filters/datePresets.ts";
import { makeToken } from "../../core/access/proofs.ts";
import { readSession } from "../../core/access/session.ts";
import { Context } from "../../core/context.ts";
import { mailsTo } from "../../core/outbox.ts";
import { routeOf } from "../../core/schema.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let world: TestCompanies;
let visitor: Context;
/**
 * Looks world up at the time of the call, because beforeAll has not assigned it yet when this line
 * runs.
 */
const call: TestCompanies["call"] = (...given) => world.call(...given);
const senha = "Contador-1";
/**
 * Last month as YYYY-MM, so that days such as its 10th are past whenever the tests run.
 */
const month = addMonths(calendarDay(), -1).slice(0, 7);

beforeAll(async () => {
  // The blocked company antiga shares its cpfCnpj with terceira, so a request made by that number
  // has to reach the one that is not blocked.
  world = await makeWholeCompanies([
    // The third one was here before, and has begun anew.
    { id: "antiga", name: "terceira", cpfCnpj: "45997418000153", status: "STATUS_BLOCKED" },
    ...["loja", "outra", "terceira"].map((id, index) => ({
      id,
      name: id,
      cpfCnpj: ["11222333000181", "11444777000161", "45997418000153"][index],
    })),
  ]);
  // Has an IP address but neither user nor partner, like a caller before login.
  visitor = new Context(world.store, { ip: "10.0.0.1" });
  // The config record takes the company's own id as its key. The blocked company antiga gets none.
  for (const org of ["loja", "outra", "terceira"])
    new Context(world.store, { orgId: org }).records(ConfigSchema).create({ ...newConfig(), nome: org }, org);
});
afterAll(() => world.close());

const staff = (org = "loja") => world.as(`${org}.admin`);
const configOf = async (org = "loja") => (await call<{ config: ConfigJson }>(staff(org), "GET", "/config")).config;
/**
 * Posts the whole config back with only the accountant's name and address replaced, so the other
 * settings survive. It invites nobody; the tests call invite for that.
 */
async function setEmail(email: string, org = "loja") {
  const config = await configOf(org);
  await call(staff(org), "POST", "/config", {
    config: { ...config, dfe: { ...config.dfe, contador: { ...config.dfe?.contador, nome: "Nara Pires", email } } },
  });
}
const invite = (org = "loja") => call(staff(org), "POST", "/parceiro/empresa/convidar-contador", { orgIds: [org] });
/**
 * The token is the last segment of the link's path. The tests need the first mail in the list to
 * be the newest one, since a second invitation must yield the second token. Without any mail this
 * throws a TypeError.
 */
const linkTo = (email: string) => mailsTo(world.store, email)[0]!.action!.path.split("/").at(-1)!;
/**
 * Reads the session through the partner door, so a token that is not valid there throws here
 * instead of yielding a context.
 */
const enter = ({ token = "" }: LoginResponseJson) => {
  const { user, session } = readSession(world.store, token, { door: "partner" });
  return new Context(world.store, { partner: user, session, token });
};
const login = async (email: string) =>
  enter(await call<LoginResponseJson>(visitor, "POST", "/parceiro/login", { email, senha }));
/**
 * The list may be absent from the answer when there are no clients, so it falls back to an empty
 * one.
 */
const clients = async (context: Context) =>
  ((await call<VisaoGeralResponseJson>(context, "POST", "/parceiro/visao-geral", { competencia: month })).clientes ??
    []) as ClienteJson[];
const names = async (context: Context) => (await clients(context)).map(({ orgId }) => orgId);

/** An accountant whom a company has invited, and who has come. */
async function accountant(email: string, org = "loja") {
  // The address has to be stored first, because the invitation is mailed to it and the link is
  // then read from that same mailbox.
  await setEmail(email, org);
  await invite(org);
  return enter(
    await call<LoginResponseJson>(visitor, "POST", "/parceiro/registrar", {
      convite: linkTo(email),
      nome: "Nara Pires",
      crc: "MG-1",
      escritorio: "Pires",
      senha,
    }),
  );
}

/** Its work was done on that day. The note came afterwards, or replaces another one. */
const note = (org: string, total: number, day: string, situacao = "SITUACAO_AUTORIZADA") =>
  new Context(world.store, { orgId: org }).records(NfseSchema).create({
    ...{ total, situacao, dataCompetencia: `${day}T15:00:00.000Z`, dataHoraEmissao: new Date().toISOString() },
  } as object);

describe("an invitation", () => {
  it("goes to the address of the settings, opens that company alone, and serves nobody else", async () => {
    // No address has been stored for the company yet, so there is nowhere to send the invitation.
    expect(await outcome(invite())).toContain("Informe o e-mail do contador");
    await setEmail("nara@x.example");
    // The company is named twice, yet the answer has one entry and one mail goes out.
    expect(await call(staff(), "POST", "/parceiro/empresa/convidar-contador", { orgIds: ["loja", "loja"] })).toEqual({
      enviados: [{ orgId: "loja", email: "nara@x.example" }],
    });
    expect(mailsTo(world.store, "nara@x.example")).toHaveLength(1);
    const first = linkTo("nara@x.example");
    await invite();
    // A new invitation makes the earlier link worthless.
    expect(await outcome(call(visitor, "POST", "/parceiro/convite", { convite: first }))).toContain("não vale mais");
    // Read again after the second invitation, so this is the link that still counts.
    const convite = linkTo("nara@x.example");
    expect(await call(visitor, "POST", "/parceiro/convite", { convite })).toMatchObject({
      empresa: "loja",
      email: "nara@x.example",
      temConta: false,
    });
    // The password lacks a capital letter. The refusal must not use up the invitation, because the
    // same link registers the account just below.
    expect(
      await outcome(call(visitor, "POST", "/parceiro/registrar", { convite, nome: "Nara", senha: "fracafraca" })),
    ).toContain("maiúscula");

    // This is the invited accountant, who becomes a stranger only to the invitation that outra
    // sends to another address further down.
    const stranger = enter({
      token: (
        await call<LoginResponseJson>(visitor, "POST", "/parceiro/registrar", { convite, nome: "Nara Pires", senha })
      ).token,
    });
    expect(await names(stranger)).toEqual(["loja"]);
    // The address has an account by now, so the same link cannot register a second one.
    expect(await outcome(call(visitor, "POST", "/parceiro/registrar", { convite, nome: "Outra", senha }))).toContain(
      "Já existe uma conta",
    );

    // Somebody who got hold of the link has another address.
    await setEmail("olga@x.example", "outra");
    await invite("outra");
    // The refusal names the address that was invited, and the list of companies stays as it was.
    expect(
      await outcome(call(stranger, "POST", "/parceiro/convite/aceitar", { convite: linkTo("olga@x.example") })),
    ).toContain("olga@x.example");
    expect(await names(stranger)).toEqual(["loja"]);
  });

  it("is accepted by an account that exists, and once more without harm when the answer got lost", async () => {
    // Uses the account registered in the test before, which follows only loja at this point.
    const nara = await login("nara@x.example");
    await setEmail("nara@x.example", "terceira");
    await invite("terceira");
    const convite = linkTo("nara@x.example");
    // The second pass repeats an invitation that is already accepted. It must give the same
    // answer, and the list below shows that the company is not added twice.
    for (const _try of [1, 2])
      expect(await call(nara, "POST", "/parceiro/convite/aceitar", { convite })).toEqual({
        orgId: "terceira",
        empresa: "terceira",
      });
    expect(await names(nara)).toEqual(["loja", "terceira"]);
    // An accountant who already follows the company cannot be invited to it again.
    expect(await outcome(invite("terceira"))).toContain("já acompanha");
  });

  it("and what became of it stand in the history, with who decided it", async () => {
    const { mudancas = [] } = await call<HistoricoContadorResponseJson>(
      staff("terceira"),
      "POST",
      "/parceiro/empresa/historico-contador",
      { orgId: "terceira" },
    );
    // The newest change comes first. An entry made by the accountant carries "(contador)" after
    // the name, while staff appear under their plain user name.
    expect(mudancas.map(({ texto, usuario }) => `${usuario}: ${texto}`)).toEqual([
      "Nara Pires (contador): nara@x.example passou a acompanhar a empresa",
      "terceira.admin: Convite enviado para nara@x.example",
      "terceira.admin: E-mail do contador: nara@x.example",
    ]);
  });

  it("is for those to send who may change the settings", async () => {
    // Staff of outra act on loja here, so both sending and revoking must fail for lack of access
    // to that company.
    expect(
      await outcome(call(staff("outra"), "POST", "/parceiro/empresa/convidar-contador", { orgIds: ["loja"] })),
    ).toContain("não tem acesso");
    expect(
      await outcome(call(staff("outra"), "POST", "/parceiro/empresa/revogar-contador", { orgId: "loja" })),
    ).toContain("não tem acesso");
  });
});

describe("an access", () => {
  // Each row pairs a reason with an action that has to end the access by itself. The action
  // receives the accountant's address, which differs from row to row. Going back to the old
  // address must not bring the access back.
  it.each<[string, (email: string) => Promise<unknown>]>([
    ["the company revokes it", () => call(staff(), "POST", "/parceiro/empresa/revogar-contador", { orgId: "loja" })],
    [
      "the company names another address, and the old one again",
      async (email) => (await setEmail("x@x.example"), setEmail(email)),
    ],
    [
      "the accountant has a new address, and the old one again",
      async (email) => {
        // Calls endFollowing directly, with the accountant as the user and loja as the company.
        const user = world.system.users.first({ match: { email } })!;
        const own = new Context(world.store, { user, orgId: "loja" });
        const { endFollowing } = await import("./shared/followed.ts");
        endFollowing(own, user);
      },
    ],
    [
      "the accountant writes another address into the company",
      async (email) =>
        call(await login(email), "PUT", "/parceiro/contadores", {
          orgId: "loja",
          dados: { nome: "Ivo", email: "ivo@x.example" },
        }),
    ],
    [
      "the company is blocked",
      async () => world.system.orgs.update("loja", { ...world.system.orgs.get("loja"), status: "STATUS_BLOCKED" }),
    ],
  ])("ends at once when %s", async (_why, end) => {
    // Registering an address that has an account is refused, so each row needs a fresh one.
    const email = `c${Math.random()}@x.example`;
    const person = await accountant(email);
    expect(await names(person)).toEqual(["loja"]);
    await end(email);
    // The context was created before the access ended, which shows that following is checked at
    // each call and not fixed at login.
    expect(await names(person)).toEqual([]);
    expect(await outcome(call(person, "POST", "/parceiro/xmls", { orgId: "loja", competencia: month }))).toContain(
      "não acompanha",
    );
    // Restores the shared company for the next row: active again, and without the accountant of
    // this one.
    world.system.orgs.update("loja", { ...world.system.orgs.get("loja"), status: "STATUS_ACTIVE" });
    await call(staff(), "POST", "/parceiro/empresa/revogar-contador", { orgId: "loja" });
  });

  it("opens no path to a company that did not invite", async () => {
    const person = await accountant("rui@x.example");
    // The paths come from the schema, so a new partner method that takes a company is covered
    // without being added here. Field names in the schema are written org_id, while the JSON body
    // uses orgId.
    const paths = ParceiroService.methods.filter(
      (method) => routeOf(method).partner && method.input.fields.some(({ name }) => name === "org_id"),
    );
    // Without this, a filter that matches nothing would let the loop pass without checking
    // anything.
    expect(paths.length).toBeGreaterThan(2);
    for (const method of paths) {
      const { verb, path } = routeOf(method);
      // One body serves all paths and carries the fields that the different methods ask for. The
      // refusal must be about following the company, not about the made-up id.
      expect(
        await outcome(
          call(person, verb, path, {
            orgId: "outra",
            id: "x",
            competencia: month,
            dados: { nome: "Eu", email: "rui@x.example" },
          }),
        ),
      ).toContain("não acompanha");
    }
  });

  it("is no session of the staff, nor the other way round", async () => {
    const { token = "" } = await call<LoginResponseJson>(visitor, "POST", "/parceiro/login", {
      email: "rui@x.example",
      senha,
    });
    // Without the door option the token of an accountant is refused, while the same token opens
    // the partner door.
    expect(() => readSession(world.store, token)).toThrow();
    expect(readSession(world.store, token, { door: "partner" }).user.email).toBe("rui@x.example");
    // The token check above covers sessions; these two calls cover the routes, each made with a
    // context from the wrong side.
    expect(await outcome(call(staff(), "POST", "/parceiro/visao-geral", { competencia: month }))).not.toBe("done");
    expect(await outcome(call(await login("rui@x.example"), "GET", "/config"))).not.toBe("done");
  });
});

describe("the figures", () => {
  it("compare with the period before, and count what the company issued", async () => {
    const person = await accountant("lia@x.example", "outra");
    // If month is 2026-03, last is 2026-03-10 and before is 2026-02-10.
    const [last, before] = [`${month}-10`, `${addMonths(`${month}-01`, -1).slice(0, 7)}-10`];
    // The totals are 900 + 700 + 470 = 2070 now and 2000 + 760 = 2760 before. The difference of
    // -690 is a quarter of 2760, hence the variacao of -25 expected below.
    for (const total of [900, 700, 470]) note("outra", total, last);
    for (const total of [2000, 760]) note("outra", total, before);
    // Adds to canceladas only: neither the 3 notes nor the 2070 may include it.
    note("outra", 5000, last, "SITUACAO_CANCELADA");
    // Belongs to a company that this accountant does not follow, so it must not show up in any
    // figure.
    note("loja", 9999, last);
    // Bought in the month before, and accepted in this one.
    staff("outra")
      .records(NfeSchema)
      .create({
        ...{ tipo: "nfeentrada", situacao: "ACEITA", total: 80 },
        ...{ dataHoraEmissao: `${before}T12:00:00Z`, entradaDataHoraAceiteRejeicao: `${last}T12:00:00Z` },
      });
    const answer = await call<VisaoGeralResponseJson>(person, "POST", "/parceiro/visao-geral", { competencia: month });
    expect(answer.clientes).toMatchObject([
      {
        orgId: "outra",
        nfse: { quantidade: 3, valor: 2070 },
        entradas: { quantidade: 1, valor: 80 },
        variacao: -25,
        canceladas: 1,
        semFaturamento: false,
        tom: "WARNING",
      },
    ]);
    expect(answer.totais).toMatchObject({ nfse: { quantidade: 3, valor: 2070 }, canceladas: 1, denegadas: 0 });
    // The accountant has the first file, and not the one that corrects it.
    const books = staff("outra").records(SpedFiscalSchema);
    // Noon on the 5th, 6th and 7th, in the order in which the file is made, sent and followed by a
    // newer one.
    const [day1, day2, day3] = [5, 6, 7].map((day) => `${month}-0${day}T12:00:00Z`);
    books.create({ competencia: month, geradoEm: day1, enviadoContadorEm: day2 });
    expect((await clients(person))[0]!.sped).toBe("ENVIADO");
    // This file is the newest of the month and has no enviadoContadorEm, so the state falls back
    // from ENVIADO to GERADO.
    books.create({ competencia: month, finalidade: "1", geradoEm: day3 });
    expect((await clients(person))[0]!.sped).toBe("GERADO");
    // For a single day, readPeriod takes the 9th as the period before, so the notes of the
    // previous month no longer serve as the comparison.
    expect(await call(person, "POST", "/parceiro/visao-geral", { de: last, ate: last })).toMatchObject({
      clientes: [{ nfse: { quantidade: 3 }, semFaturamento: true }],
    });
    // The end lies one day before the start, which readPeriod refuses.
    expect(
      await outcome(call(person, "POST", "/parceiro/visao-geral", { de: "2026-02-02", ate: "2026-02-01" })),
    ).toContain("comece antes");
    expect(await call<UsoResponseJson>(person, "POST", "/parceiro/uso", { competencia: month })).toMatchObject({
      clientes: 1,
      semAcesso30Dias: 1,
      itens: [{ diasSemAcesso: -1, tone: "danger" }],
    });
  });
});

describe("a request", () => {
  // The company is named only by its cpfCnpj, and the accountant cannot tell from the call whether
  // it exists here.
  const ask = (person: Context, cpfCnpj: string) =>
    call(person, "POST", "/parceiro/apresentacao", {
      empresa: { nome: "Terceira", cpfCnpj, email: "dona@terceira.example" },
    });

  it("tells nothing of the company, and opens it only after its yes to what it saw", async () => {
    // The accountant nara still follows terceira from the invitation tests, so that has to end
    // before another can ask for it.
    await call(staff("terceira"), "POST", "/parceiro/empresa/revogar-contador", { orgId: "terceira" });
    const person = await accountant("gil@x.example");
    // The first number is that of terceira, while the second belongs to none of the companies set
    // up above.
    const [known, unknown] = [await ask(person, "45.997.418/0001-53"), await ask(person, "04.252.011/0001-10")] as {
      convite: object;
    }[];
    // Comparing the field names makes sure that the shape of the answer does not reveal which of
    // the two companies is known.
    expect(Object.keys(known!.convite).sort()).toEqual(Object.keys(unknown!.convite).sort());
    expect(await names(person)).toEqual(["loja"]);
    // The same number without punctuation counts as the same company, and asking twice on one day
    // is refused.
    expect(await outcome(ask(person, "45997418000153"))).toContain("hoje");
    const { grupos = [] } = await call<ListContadoresClientesResponseJson>(person, "POST", "/parceiro/contadores", {});
    // Both requests are listed alike, for the known company and the unknown one.
    expect(grupos.flatMap(({ convidaveis = [] }) => convidaveis)).toHaveLength(2);

    const seen = await call<SugestaoContadorResponseJson>(
      staff("terceira"),
      "POST",
      "/parceiro/empresa/sugestao-contador",
      { orgId: "terceira" },
    );
    expect(seen).toMatchObject({
      pedeAcesso: true,
      email: "gil@x.example",
      campos: expect.arrayContaining([expect.objectContaining({ campo: "email", novo: "gil@x.example" })]),
    });
    // The id ties the answer to the suggestion that the staff were shown, and aceita set to false
    // declines it.
    const answer = (id = "", aceita = true) =>
      call(staff("terceira"), "POST", "/parceiro/empresa/sugestao-contador/responder", {
        orgId: "terceira",
        aplicar: { id, aceita },
      });
    // Another one asks while the first is on the screen.
    const other = await accountant("eva@x.example", "outra");
    // Keeps the two requests from falling into the same millisecond, so that the second is clearly
    // the later one.
    await new Promise((resolve) => setTimeout(resolve, 5));
    await ask(other, "45997418000153");
    // The newer request has replaced what the company would see, so a yes to the older id must not
    // be applied to it.
    expect(await outcome(answer(seen.id))).toContain("mudou");
    const newer = await call<SugestaoContadorResponseJson>(
      staff("terceira"),
      "POST",
      "/parceiro/empresa/sugestao-contador",
      { orgId: "terceira" },
    );
    // Declining the newer request opens nothing to its sender and brings the first one back under
    // its old id, which the failed attempt above did not use up.
    await answer(newer.id, false);
    expect(await names(other)).toEqual(["outra"]);
    expect(await answer(seen.id)).toMatchObject({
      mensagem: expect.stringContaining("agora acompanha"),
      contador: { email: "gil@x.example" },
    });
    expect(await names(person)).toEqual(["loja", "terceira"]);
    const { convites = [] } = await call<ListConvitesResponseJson>(person, "GET", "/parceiro/convites");
    // The active ones are loja and terceira, and the open request is the one for the unknown
    // number.
    expect(convites.map(({ situacao }) => situacao).sort()).toEqual(["ATIVO", "ATIVO", "PEDIDO"]);
  });

  it("of new data reaches the company, which takes it or leaves it", async () => {
    // Relies on the test before, in which terceira accepted this accountant.
    const person = await login("gil@x.example");
    await call(person, "PUT", "/parceiro/perfil", { perfil: { nome: "Gil Pires", crc: "MG-77" } });
    const suggestion = () =>
      call<SugestaoContadorResponseJson>(staff("terceira"), "POST", "/parceiro/empresa/sugestao-contador", {
        orgId: "terceira",
      });
    const { id, campos = [] } = await suggestion();
    // The address is already the same in the settings, so only the name and the crc are offered.
    expect(campos.map(({ campo }) => campo)).toEqual(["nome", "crc"]);
    await call(staff("terceira"), "POST", "/parceiro/empresa/sugestao-contador/responder", {
      orgId: "terceira",
      aplicar: { id, aceita: true },
    });
    expect((await configOf("terceira")).dfe?.contador).toMatchObject({
      nome: "Gil Pires",
      crc: "MG-77",
      email: "gil@x.example",
    });
    // Once taken over, the same data is not suggested again. Access survives because the address
    // did not change.
    expect((await suggestion()).campos ?? []).toEqual([]);
    expect(await names(person)).toContain("terceira");
  });
});

it("a new device needs the code that goes to the mailbox", async () => {
  const user = world.system.users.first({ match: { email: "gil@x.example" } })!;
  // Switches the second factor on in the stored user directly, keeping its other fields.
  world.system.users.update(user.id!, { ...user, securitySettings: { twoFactorAuthEnabled: true } });
  const enterFrom = (deviceId: string) =>
    outcome(call(visitor, "POST", "/parceiro/login", { email: "gil@x.example", senha, deviceId }));
  // The refused login is also what sends the code, so it has to come before the mailbox is read.
  expect(await enterFrom("new")).toContain("TWOFA_REQUIRED");
  const { code: codigo } = mailsTo(world.store, "gil@x.example")[0]!;
  const confirm = (deviceId: string) =>
    outcome(call(visitor, "POST", "/parceiro/login/codigo", { email: "gil@x.example", codigo, deviceId }));
  // The code is bound to the device that tried to log in. The wrong device fails even with the
  // right code, and the code still works for the right one afterwards.
  expect(await confirm("another")).toContain("CODE_EXPIRED");
  expect(await confirm("new")).toBe("done");
  // The device is known after the confirmation, so the password is enough again.
  expect(await enterFrom("new")).toBe("done");
});

it("a forgotten password is chosen anew by link, once, and ends all sessions", async () => {
  // Opened before the reset, so that the last line can show that it has ended.
  const before = await login("eva@x.example");
  // Makes the proof that the request for the link carries directly, without a captcha being
  // solved.
  const captchaToken = makeToken(world.store, "human", "x", 5);
  await call(visitor, "POST", "/parceiro/esqueci-senha", { email: "eva@x.example", captchaToken });
  const token = linkTo("eva@x.example");
  // Sets the same password again, so the session below ends because of the reset itself and not
  // because the password differs.
  await call(visitor, "POST", "/parceiro/redefinir-senha", { token, senha });
  expect(await outcome(call(visitor, "POST", "/parceiro/redefinir-senha", { token, senha }))).toContain("já foi usado");
  expect(() => readSession(world.store, before.caller.token!, { door: "partner" })).toThrow();
});
