/** The signed-in customer's areas, data and password. */
import { CidadeSchema } from "#schema/endereco/cidade/cidade_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { PortalService } from "#schema/portal/portal_pb.js";
import type { PortalAddressJson } from "#schema/portal/portal_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ownCardName } from "../../../src/core/config/cardName.ts";
import { isAreaOpen, portalAreas, showsHistory, type PortalAreaKey } from "../../../src/core/config/portalAreas.ts";
import { isEmail, onlyNumber } from "../../../src/core/format/text.ts";
import { demandPace, demandPatience, forgetAttempts, noteFailure } from "../../core/access/attempts.ts";
import { keepCustomerSession, openPortal } from "../../core/access/customers.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { resourceOf } from "../agenda/shared/bookings.ts";
import { vehiclesOf } from "../forecourt/shared/fleet.ts";
import { cardsOf } from "../membershipcards/shared/cards.ts";
import { withClaimed } from "../people/shared/contacts.ts";
import { customerChatCode } from "../supportcenter/shared/widgets.ts";
import { cityCalled } from "../cities/shared/cities.ts";
import { readState } from "../cities/shared/states.ts";
import { accounts, credentialOf, isOwnPassword, moveEmail, plainEmail, setPassword } from "./accounts.ts";
import { shownAgreements } from "./agreements.ts";
import { bookable } from "./bookings.ts";
import { personId } from "./shared/own.ts";
import { addressView, companyView, ownContact, personView } from "./shared/views.ts";

/** Conditions for areas that are shown only to some customers. */
const reasons: Partial<Record<PortalAreaKey, (context: Context) => boolean>> = {
  // Each condition runs only for an area that the settings already open. An area without an entry
  // here depends on the settings alone.
  carteirinha: (context) => cardsOf(context, personId(context)).length > 0,
  partnerships: (context) => shownAgreements(context).length > 0,
  scheduling: (context) => bookable(context).length > 0,
  myAgenda: (context) => Boolean(resourceOf(context, personId(context))),
  fleet: (context) => vehiclesOf(context, personId(context)).length > 0,
  // Show the support area only if the company reads messages there.
  support: (context) =>
    context
      .records(SupportChannelSchema)
      .list()
      .some(({ active = true }) => active),
};
/**
 * The keys of portalAreas decide which areas the answer holds, so a new area there appears in the
 * sections without a change here.
 */
const areas = Object.keys(portalAreas) as PortalAreaKey[];

rule(PortalService.method.getSections, (_request, context) => {
  const settings = openPortal(context.store, context.orgId);
  // The settings are asked first, so the record lookups in reasons are skipped for closed areas. A
  // missing reason counts as true, while a reason that returns false hides an area the company has
  // opened.
  const open = Object.fromEntries(
    areas.map((area) => [area, isAreaOpen(settings, area) && (reasons[area]?.(context) ?? true)]),
  );
  // The chat code follows the computed support flag and not the bare setting: with no active
  // channel it stays empty. The three names fall back to the standard caption when the company has
  // chosen none.
  return {
    ...open,
    chatJavascriptCode: open.support ? customerChatCode(context, personId(context)) : "",
    serviceOrderRequest: settings.allowServiceOrderRequest,
    dailyReport: settings.allowDailyReport,
    authorizationsName: settings.authorizationsName || portalAreas.authorizations.caption,
    partnershipsName: settings.partnershipsName || portalAreas.partnerships.caption,
    carteirinhaName: ownCardName(context.records(ConfigSchema).find(context.orgId)) || portalAreas.carteirinha.caption,
    history: areas.filter((area) => showsHistory(settings, area)),
    company: companyView(context, settings),
  };
});

const ownPerson = (context: Context): PersonJson => context.records(PersonSchema).get(personId(context));
/**
 * The person can be passed in by a caller that has just saved her, which spares a second read. The
 * account is read afresh, so a new name or e-mail is already in the answer.
 */
const profileOf = (context: Context, person = ownPerson(context)) => ({
  user: personView(context, accounts(context).get(context.customer.id!), person),
  address: addressView(person),
});

rule(PortalService.method.getProfile, (_request, context) => profileOf(context));

/**
 * Trims before cutting, so leading spaces do not use up the limit. Missing text becomes an empty
 * string.
 */
const clean = (text = "", most = 100) => text.trim().slice(0, most);

/** Updates the main address. The stored city code is dropped if the city has changed. */
function withAddress(context: Context, person: PersonJson, typed: PortalAddressJson): PersonJson["address"] {
  // Only the first address is edited here, the same one that addressView shows. The others are put
  // back behind it unchanged.
  const [main, ...others] = person.address ?? [];
  const [city, state] = [clean(typed.cidade), readState(typed.uf, "address.uf")];
  // Compares the trimmed text exactly. A change of state alone also counts as another city, since
  // the same name can exist in two states.
  const isSameCity = city === main?.city && state === main?.state;
  const cities = context.records(CidadeSchema);
  // An unchanged city is not looked up, so the customer can correct her street even if the stored
  // city is missing from the city records. A new city is refused only when there are cities on
  // record for that state; otherwise it is saved as typed, without a code.
  const found = isSameCity ? undefined : cityCalled(context, city, state);
  // Refuse unknown cities, because notes need their code.
  if (city && state && !isSameCity && !found && cities.exists({ match: { uf: state } }))
    throw invalid(`Não há uma cidade "${city}" em ${state}. Confira a cidade e o estado.`, "address.cidade");
  // Spreading the old address first keeps its id, its types and other fields that the form does
  // not have. A first address gets a new id and the type "Principal".
  const next = {
    ...(main ?? { id: newId(), types: ["Principal"] }),
    zipCode: onlyNumber(clean(typed.cep)),
    address: clean(typed.logradouro, 150),
    number: clean(typed.numero, 20),
    complement: clean(typed.complemento),
    neighborhood: clean(typed.bairro),
    city: found?.nome ?? city,
    state,
    cityCode: isSameCity ? main?.cityCode : found?.codigoIbge,
  };
  // State and complement do not count as content. A form with only "MG" creates no address for a
  // person who had none, but an existing main address is kept with its fields blanked.
  const isEmpty = ![next.zipCode, next.address, next.number, next.neighborhood, next.city].some(Boolean);
  return isEmpty && !main ? [] : [next, ...others];
}

rule(PortalService.method.updateProfile, ({ name = "", phone = "", email = "", address }, context) => {
  const fullName = clean(name, 150);
  if (fullName.length < 2) throw invalid("Informe seu nome completo.", "name");
  const newEmail = plainEmail(email);
  if (newEmail && !isEmail(newEmail)) throw invalid("Informe um e-mail válido.", "email");
  // The name and e-mail stand both in the account and in the person, so the two are read and
  // written in one transaction.
  return context.transaction(() => {
    const person = ownPerson(context);
    const account = accounts(context).get(context.customer.id!);
    // Others hear of both: her former address, which could be anybody's, and the staff.
    if (fullName !== person.name || (newEmail && newEmail !== account.email))
      demandPace(`portal profile ${account.id}`, 10, {
        minutes: 24 * 60,
        text: "Os seus dados já mudaram muitas vezes hoje. Tente de novo amanhã, ou fale com a empresa.",
      });
    // Refuse an address that another account uses; only the company can give several customers the same one.
    if (newEmail && newEmail !== account.email && accounts(context).exists({ match: { email: newEmail } }))
      throw invalid("Este e-mail não pode ser usado. Fale com a empresa.", "email");
    const { contacts = [] } = person;
    // There is no contact here when the person is a company and none of its contacts has the
    // account's e-mail.
    const main = ownContact(person, account.email);
    // The new contact starts with the account's e-mail, so that ownContact finds it the next time
    // even if the customer gives no new address now.
    const own = main ?? withClaimed({ id: newId(), name: fullName }, "email", account.email ?? "");
    const called = withClaimed(own, "phone", clean(phone, 30));
    const contact = newEmail ? withClaimed(called, "email", newEmail) : called;
    // The account first: it does not wait for the register to tell of her new address.
    if (newEmail && newEmail !== account.email) moveEmail(context, account, newEmail, { name: fullName });
    else accounts(context).update(account.id!, { ...account, name: fullName });
    // The contact is replaced by identity, which works because ownContact returns the very object
    // from the person's list. Without a match the new contact is appended, and those of colleagues
    // stay as they are. The address is left alone when the request has none.
    const saved = context.records(PersonSchema).update(person.id!, {
      ...person,
      name: fullName,
      contacts: main ? contacts.map((one) => (one === main ? contact : one)) : [...contacts, contact],
      ...(address && { address: withAddress(context, person, address) }),
    });
    return profileOf(context, saved);
  });
});

// The attempts are counted per account under one name: the wait is checked before the password is
// compared, a wrong password adds a failure, and a right one clears them.
rule(PortalService.method.changePassword, async ({ currentPassword = "", newPassword = "" }, context) => {
  const { id = "" } = context.customer;
  const name = `portal password ${id}`;
  demandPatience(name);
  if (!(await isOwnPassword(context, context.customer, currentPassword))) {
    noteFailure(name);
    throw invalid("A senha atual está incorreta.", "currentPassword");
  }
  forgetAttempts(name);
  // The credential is computed before the transaction, because that work is awaited and the
  // transaction's callback is synchronous.
  const credential = await credentialOf(newPassword);
  return context.transaction(() => {
    setPassword(context, id, credential);
    // The session of this request is kept after the new password is set, and the caller gets back
    // the same token.
    keepCustomerSession(context.store, context.caller.token!);
    return { token: context.caller.token };
  });
});
