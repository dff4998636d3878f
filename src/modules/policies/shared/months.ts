/** The same day some months later; the last day of a month becomes the last day of the other. */
export function inLaterMonth(date: Date, months = 1): Date {
  const lastOf = (month: number) => new Date(date.getFullYear(), month + 1, 0).getDate();
  const target = date.getMonth() + months;
  const isLast = date.getDate() === lastOf(date.getMonth());
  const day = isLast ? lastOf(target) : Math.min(date.getDate(), lastOf(target));
  return new Date(
    date.getFullYear(),
    target,
    day,
    date.getHours(),
    date.getMinutes(),
    date.getSeconds(),
    date.getMilliseconds(),
  );
}
