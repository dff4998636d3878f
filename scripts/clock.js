// Every run of the unit tests begins at one and the same moment, so that they give the same answer on any day. It is an
// awkward one: the last evening of a month and a quarter in Brasília, and the next day in Greenwich. Time runs on from there,
// in threads and child processes as well, because Node loads this file in each of them. A test about another day names it.
const BEGINNING = Date.parse("2027-03-31T23:20:00-03:00");

const RealDate = Date;
// The first process sets by how much the clock is moved; its threads and child processes inherit it.
const ahead = Number((process.env.ORBIVA_TEST_CLOCK ??= String(BEGINNING - RealDate.now())));
const now = () => RealDate.now() + ahead;

function TestDate(...args) {
  return new.target ? Reflect.construct(RealDate, args.length ? args : [now()], new.target) : String(new TestDate());
}
Object.defineProperties(TestDate, Object.getOwnPropertyDescriptors(RealDate));
Object.defineProperty(TestDate, "now", { value: now, writable: true, configurable: true });
RealDate.prototype.constructor = TestDate;
globalThis.Date = TestDate;
