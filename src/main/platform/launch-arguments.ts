/** `--name=value` wherever it stands, else `--name value`, else the empty text. */
export function readArgValue(args: readonly string[], name: string): string {
  const joined = args.find((argument) => argument.startsWith(`${name}=`))
  if (joined !== undefined) return joined.slice(name.length + 1)
  const index = args.indexOf(name)
  return index < 0 ? '' : (args[index + 1] ?? '')
}
