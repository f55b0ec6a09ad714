import './progress.css'

export function Spinner() {
  return <i className="ui-spinner" aria-hidden />
}

/** Without `fraction` (0 to 1) the bar only shows that work goes on. */
export function ProgressBar({ label, fraction }: { readonly label: string; readonly fraction?: number }) {
  const percent = fraction === undefined ? undefined : Math.round(fraction * 100)
  return (
    <div className="ui-progress" role="progressbar" aria-label={label} aria-valuenow={percent}>
      <i style={percent === undefined ? undefined : { width: `${percent}%` }} />
    </div>
  )
}

/** Says what is being waited for, but only once the wait has lasted 300 ms. */
export function Waiting({ children }: { readonly children: string }) {
  return (
    <p className="ui-waiting" role="status">
      <Spinner />
      {children}
    </p>
  )
}
