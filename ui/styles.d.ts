/** A package's style sheet as text: a saved page has no other files. */
declare module '@xyflow/react/dist/base.css' {
  const styles: string
  export default styles
}
