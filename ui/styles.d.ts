/** Imported as text, because a saved page is a single file. */
declare module '@xyflow/react/dist/base.css' {
  const styles: string
  export default styles
}
