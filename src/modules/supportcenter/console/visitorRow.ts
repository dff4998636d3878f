import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import type { CaseRow } from "../shared/caseRow";

/** Members of a visitor, and where his cases repeat them. */
const copies: Partial<Record<keyof VisitorJson, keyof CaseRow>> = {
  name: "visitorName",
  email: "visitorEmail",
  emailVerified: "visitorEmailVerified",
  phone: "visitorPhone",
  company: "company",
  description: "description",
  personId: "personId",
  personName: "personName",
  avatarUrl: "avatarUrl",
  city: "city",
  region: "region",
  country: "country",
  ip: "ip",
};

/** The server leaves out what is empty: a telephone that was deleted must not stay on the screen. */
export const emptyVisitor: VisitorJson = {
  name: "",
  email: "",
  emailVerified: false,
  phone: "",
  company: "",
  description: "",
  personId: "",
  personName: "",
  avatarUrl: "",
  city: "",
  region: "",
  country: "",
  ip: "",
  customFields: {},
};

/** The rows with the visitor's news; those of others stay the same objects. */
export function withVisitor<Row extends CaseRow>(row: Row, visitor: VisitorJson): Row {
  if (!visitor.id || row.visitorId !== visitor.id) return row;
  const changes: Partial<Record<keyof CaseRow, unknown>> = {};
  for (const [from, to] of Object.entries(copies) as [keyof VisitorJson, keyof CaseRow][])
    if (visitor[from] !== undefined) changes[to] = visitor[from];
  if (visitor.email !== undefined && visitor.email !== row.visitorEmail && visitor.emailVerified === undefined)
    changes.visitorEmailVerified = false;
  if (visitor.currentPage !== undefined)
    Object.assign(changes, { currentPage: visitor.currentPage, currentPageTitle: visitor.currentPageTitle });
  return {
    ...row,
    ...changes,
    visitorBlocked: visitor.blocked ?? false,
    visitorSkipTriageAndCsat: visitor.skipTriageAndCsat ?? false,
  };
}
