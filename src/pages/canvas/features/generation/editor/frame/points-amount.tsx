/*
 * Shows an amount of points as a number with the unit icon behind it, between an optional prefix
 * and an optional suffix. The caller passes either finished text or a number that is formatted
 * here for zh-CN.
 */
import './points-amount.css'

export function PointUnitIcon({ label = '点数单位', size = 13 }: { readonly label?: string; readonly size?: number }) {
  return (
    <svg
      role="img"
      aria-label={label}
      focusable="false"
      width={size}
      height={size}
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      <path d="M8 2.45Q8.7 6.1 12.35 6.8Q8.7 7.5 8 11.15Q7.3 7.5 3.65 6.8Q7.3 6.1 8 2.45Z" strokeWidth={1.38} />
      <path d="M3.6 12H5.65M10.35 12H12.4" strokeWidth={0.95} opacity={0.58} />
    </svg>
  )
}

export interface PointsAmountProps {
  readonly value?: number
  readonly formattedValue?: string
  readonly maximumFractionDigits?: number
  readonly roundToInteger?: boolean
  readonly prefix?: string
  readonly suffix?: string
  readonly unitLabel?: string
  readonly iconSize?: number
}

export function PointsAmountLabel({
  value = 0,
  formattedValue,
  maximumFractionDigits = 2,
  roundToInteger = false,
  prefix,
  suffix,
  unitLabel,
  iconSize,
}: PointsAmountProps) {
  // roundToInteger wins over maximumFractionDigits: 12.346 shows as 12.35 by default and as 12
  // with the flag. Neither applies once formattedValue is given, and an empty formattedValue still
  // replaces the number, because ?? falls through on null and undefined alone.
  const digits = roundToInteger ? 0 : maximumFractionDigits
  return (
    <span className="points-amount">
      {prefix && <span>{prefix}</span>}
      <span>{formattedValue ?? value.toLocaleString('zh-CN', { maximumFractionDigits: digits })}</span>
      <PointUnitIcon label={unitLabel} size={iconSize} />
      {suffix && <span>{suffix}</span>}
    </span>
  )
}
