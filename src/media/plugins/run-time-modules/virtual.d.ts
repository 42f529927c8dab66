declare module "virtual:run-time-modules" {
  /** The address of the folder, without a slash at its end. */
  const folder: string;
  export default folder;
}
