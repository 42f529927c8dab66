/** Written by tools/assets/make-pictures.mjs. */
export { default as previousYearIcon } from "./date-picker/previous-year.svg";
export { default as previousMonthIcon } from "./date-picker/previous-month.svg";
export { default as nextMonthIcon } from "./date-picker/next-month.svg";
export { default as nextYearIcon } from "./date-picker/next-year.svg";
