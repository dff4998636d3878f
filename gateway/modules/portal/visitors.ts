/** Visitors without an account: their input changes no record, and reveals nothing of one. */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import type { PublicCustomerJson } from "#schema/portal/portal_pb.js";
import { isEmail, isValidCnpj, isValidCpf, onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { joinTags } from "../../../src/modules/people/shared/roles.ts";
import { openPortal } from "../../core/access/customers.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import type { Store } from "../../core/store.ts";
import { isHuman } from "../identity/shared/humanCheck.ts";
import { withClaimed } from "../people/shared/contacts.ts";
import { plainEmail } from "./accounts.ts";

/** Context of the company without a signed-in user. */
export function enter(store: Store, orgId = "", area = "*") {
  const context = new Context(store, { orgId });
  return { context, settings: openPortal(store, orgId, area) };
}

export interface Applicant {
  name: string;
  email: string;
  cpfCnpj: string;
  phone: string;
}

export function readApplicant({ name = "", email = "", cpfCnpj = "", phone = "" }: PublicCustomerJson): Applicant {
  const applicant = {
    name: name.trim().slice(0, 150),
    email: plainEmail(email),
    cpfCnpj: onlyCpfCnpj(cpfCnpj),
    phone: phone.trim().slice(0, 30),
  };
  if (applicant.name.length < 2) throw invalid("Informe seu nome completo.", "name");
  if (!isValidCpf(applicant.cpfCnpj) && !isValidCnpj(applicant.cpfCnpj))
    throw invalid("Informe um CPF ou CNPJ válido.", "cpfCnpj");
  if (!isEmail(applicant.email)) throw invalid("Informe um e-mail válido.", "email");
  return applicant;
}

export function demandHuman(store: Store, token: string | undefined): void {
  if (!isHuman(store, token)) throw invalid("Complete a verificação de segurança para continuar.", "captchaToken");
}

export const createPerson = (context: Context, { name, email, cpfCnpj, phone }: Applicant): PersonJson =>
  context.records(PersonSchema).create({
    name,
    cpfCnpj,
    status: "PERSON_STATUS_ACTIVE",
    tags: joinTags(["customer"], []),
    // Store the phone number as unconfirmed: only the e-mail address is proved to be the applicant's.
    contacts: [withClaimed({ id: newId(), name, email }, "phone", phone)],
  });

/** The person with this CPF, unchanged, or a new one. */
export const personFor = (context: Context, applicant: Applicant): PersonJson =>
  context.records(PersonSchema).first({ match: { cpfCnpj: applicant.cpfCnpj } }) ?? createPerson(context, applicant);
