/** Criteria that no filter catalog has, as both sides know them. */

/** Key of the filter catalog of sales. */
export const SALES = "pedido";
/** Has bought before, and not for so many days. */
export const WITHOUT_SALE = "semComprarHa";

/** "há mais de … dias", made from a date of the catalog. */
export const daysPassed = (field: string): string => `diasDesde(${field})`;

/** The date that such a criterion is about, or nothing. */
export const readDaysPassed = (field: string): string | undefined => /^diasDesde\((.+)\)$/.exec(field)?.[1];
