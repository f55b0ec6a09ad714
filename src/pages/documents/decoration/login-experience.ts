/*
 * Starts the decoration of the login page on load.
 */
import { startLoginExperience } from './login/experience.ts'
import './login/login-experience.css'

startLoginExperience()
